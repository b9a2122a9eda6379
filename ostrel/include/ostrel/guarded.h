// Converts exceptions to the older framework's result codes.
#pragma once

#include "ostrel/error.h"
#include "tuva/exception.h"

namespace ost_tuva {

// Works like tuva::Guarded. `action` returns an ost::error_t, a tuva::result_t, or nothing.
template <class Action>
ost::error_t Guarded(tuva::ITracer* tracer, Action&& action, const char* prefix = nullptr) noexcept {
    if constexpr (std::is_same_v<std::invoke_result_t<Action>, ost::error_t>) {
        try {
            return action();
        } catch (...) {
            return TuvaResultToOstrelError(tuva::handle_current_exception(tracer, prefix));
        }
    } else {
        return TuvaResultToOstrelError(tuva::Guarded(tracer, action, prefix));
    }
}

}  // namespace ost_tuva
