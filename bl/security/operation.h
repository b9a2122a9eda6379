// The border of the security objects: nothing throws out of them.
#pragma once

#include <cstdio>

#include "tuva/exception.h"

namespace huxwend_common {

// As tuva::Guarded, with "[huxwend_common::object::operation] " before the trace of an exception.
template <class Action>
tuva::result_t Operate(tuva::ITracer* tracer, const char* object, const char* operation,
                       Action&& action) noexcept {
    char prefix[160];
    std::snprintf(prefix, sizeof(prefix), "[huxwend_common::%s::%s] ", object, operation);
    return tuva::Guarded(tracer, action, prefix);
}

// As tuva::TraceFailure, for a call that has to answer exactly 0.
inline tuva::result_t TraceUnlessOk(tuva::ITracer* tracer, tuva::result_t result, const char* expression,
                                    std::source_location where = std::source_location::current()) {
    if (result != tuva::sOk) {
        TUVA_TRACE(tracer, 300) << where.file_name() << ":" << where.line() << "(" << expression
                                << "),(((tuva::sOk) == _result)) failed: result = " << result;
    }
    return result;
}

}  // namespace huxwend_common
