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

// What `action` throws is traced under the name of the operation, and its result code answered.
template <class Action>
tuva::result_t RunOperation(tuva::ITracer* tracer, const char* object, const char* operation,
                            Action&& action) noexcept {
    try {
        action();
        return tuva::sOk;
    } catch (...) {
        return tuva::handle_current_exception(tracer, OperationName(object, operation).text);
    }
}

}  // namespace huxwend_common::crypto_provider
