// The border of the crypto objects: nothing throws out of them.
#pragma once

#include <cstdio>

#include "tuva/exception.h"

namespace huxwend_common::crypto_provider {

// What the traces of an operation begin with.
struct OperationName {
    OperationName(const char* object, const char* operation) noexcept {
        std::snprintf(text, sizeof(text), "[huxwend_common::crypto_provider::%s::%s] ", object, operation);
    }
    char text[160];
};

// An argument that doesn't pass a check; the operation answers 0x80000046.
struct RefusedArgument : tuva::InvalidArgumentException {
    RefusedArgument(const char* check, const char* message, Location where)
        : InvalidArgumentException({}, where), check(check), message(message) {}
    const char* check;
    const char* message;  // may be empty
};

inline void Require(bool condition, const char* check, const char* message = "",
                    std::source_location where = std::source_location::current()) {
    if (!condition) throw RefusedArgument(check, message, where);
}

// What `action` throws is traced under the name of the operation, and its result code answered. It answers a
// result or nothing.
template <class Action>
tuva::result_t RunOperation(tuva::ITracer* tracer, const char* object, const char* operation,
                            Action&& action) noexcept {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Action>>) {
            return action(), tuva::sOk;
        } else {
            return action();
        }
    } catch (const RefusedArgument& refused) {
        TUVA_TRACE(tracer, 300) << refused.file() << ":" << refused.line() << "(" << refused.check
                                << "),(bool) failed: result = false" << (*refused.message ? " " : "")
                                << refused.message;
        return tuva::eInvalidArgument;
    } catch (...) {
        return tuva::handle_current_exception(tracer, OperationName(object, operation).text);
    }
}

}  // namespace huxwend_common::crypto_provider
