// The border of the crypto objects: nothing throws out of them.
#pragma once

#include <cstdio>

#include "tuva/exception.h"

namespace huxwend_common::crypto_provider {

// What `action` throws is traced under the name of the operation, and its result code answered.
template <class Action>
tuva::result_t RunOperation(tuva::ITracer* tracer, const char* object, const char* operation,
                            Action&& action) noexcept {
    try {
        action();
        return tuva::sOk;
    } catch (...) {
        char prefix[160];
        std::snprintf(prefix, sizeof(prefix), "[huxwend_common::crypto_provider::%s::%s] ", object,
                      operation);
        return tuva::handle_current_exception(tracer, prefix);
    }
}

}  // namespace huxwend_common::crypto_provider
