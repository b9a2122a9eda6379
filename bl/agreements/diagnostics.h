// Traces and exception handling of the agreements manager.
#pragma once

#include "tuva/service_locator.h"

#define AGREEMENTS_TRACE(tracer, level) \
    TUVA_TRACE(tracer, level) << "agr_mgr\t[" __FILE__ ":" << __LINE__ << "] "

namespace licensing::agreements {

// For catch-all handlers. Unlike the framework, returns 0x8000004B for all exceptions except
// ResultCodeException and std::bad_alloc.
tuva::result_t AnswerCurrentException(tuva::ITracer* tracer, const char* operation) noexcept;

// `operation` is "Class::Function". `action` returns a result or nothing.
template <class Action>
tuva::result_t Guard(tuva::ITracer* tracer, const char* operation, Action&& action) noexcept {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Action>>) {
            return action(), tuva::sOk;
        } else {
            return action();
        }
    } catch (...) {
        return AnswerCurrentException(tracer, operation);
    }
}

// Throws with this description if the result is a failure.
inline void Require(tuva::result_t result, std::string_view failure,
                    std::source_location where = std::source_location::current()) {
    if (Failed(result)) throw tuva::CheckResultFailedException(result, where) << failure;
}

template <class I>
tuva::InterfacePtr<I> Require(tuva::IServiceLocator& locator, std::string_view failure,
                              std::source_location where = std::source_location::current()) {
    tuva::InterfacePtr<I> service;
    Require(tuva::GetInterfaceNoThrow(locator, service), failure, where);
    return service;
}

template <class I>
tuva::InterfacePtr<I> Query(tuva::IObject& object) {
    tuva::InterfacePtr<I> other;
    tuva::Check(object.QueryInterface(I::kIid, other.PutVoid()));
    return other;
}

}  // namespace licensing::agreements
