// Checks conditions without throwing exceptions:
//
//   if (!TUVA_EXPECT(tracer, !IsStopping())) return tuva::eInvalidState;
#pragma once

#include <source_location>

#include "tuva/trace.h"

namespace tuva {

// Traces the expression if the condition is false, and returns the condition.
inline bool Expect(ITracer* tracer, bool condition, const char* expression,
                   std::source_location where = std::source_location::current()) {
    if (!condition) [[unlikely]] {
        TUVA_TRACE(tracer, 300) << where.file_name() << ":" << where.line() << "(" << expression
                                << "),(bool) failed: result = false";
    }
    return condition;
}

}  // namespace tuva

#define TUVA_EXPECT(tracer, condition) ::tuva::Expect((tracer), (condition), #condition)
