// Checks the arguments of the crypto objects. No exception leaves an operation.
#pragma once

#include "bl/crypto/operation.h"

namespace huxwend_common::crypto_provider {

// An invalid argument. The operation returns 0x80000046.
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

// Like Operate, but traces the failed check of an invalid argument.
template <class Action>
tuva::result_t RunOperation(tuva::ITracer* tracer, const char* object, const char* operation,
                            Action&& action) noexcept {
    return Operate(tracer, object, operation, [&] {
        tuva::result_t result = tuva::sOk;
        try {
            if constexpr (std::is_void_v<std::invoke_result_t<Action>>) {
                action();
            } else {
                result = action();
            }
        } catch (const RefusedArgument& refused) {
            TUVA_TRACE(tracer, 300) << refused.file() << ":" << refused.line() << "(" << refused.check
                                    << "),(bool) failed: result = false" << (*refused.message ? " " : "")
                                    << refused.message;
            result = tuva::eInvalidArgument;
        }
        return result;
    });
}

}  // namespace huxwend_common::crypto_provider
