// Runs and traces operations of the security and crypto objects. No exception leaves an operation.
#pragma once

#include <cstdio>

#include "tuva/exception.h"

namespace huxwend_common {

// Prefix of an operation's traces.
struct OperationName {
    OperationName(const char* object, const char* operation) noexcept {
        std::snprintf(text, sizeof(text), "[huxwend_common::%s::%s] ", object, operation);
    }
    char text[160];
};

// Like tuva::Guarded, but traces exceptions with this prefix.
template <class Action>
tuva::result_t Operate(tuva::ITracer* tracer, const char* object, const char* operation,
                       Action&& action) noexcept {
    return tuva::Guarded(tracer, action, OperationName(object, operation).text);
}

// Traces with this prefix, by default at level 700.
class Operation {
public:
    Operation(tuva::ITracer* tracer, const char* object, const char* name)
        : tracer_(tracer), object_(object), name_(name) {}

    template <class... Parts>
    void Trace(const Parts&... parts) const {
        TraceAt(700, parts...);
    }
    template <class... Parts>
    void TraceAt(std::uint32_t level, const Parts&... parts) const {
        tuva::trace::TraceRecord record;
        if (!record.Begin(tracer_, level)) return;
        tuva::trace::TraceStream out(record);
        out << OperationName(object_, name_).text;
        (Write(out, parts), ...);
    }
    template <class Action>
    tuva::result_t Run(Action&& action) const noexcept {
        return Operate(tracer_, object_, name_, action);
    }

private:
    template <class Part>
    static void Write(tuva::trace::TraceStream& out, const Part& part) {
        if constexpr (std::is_enum_v<Part>) {
            out << static_cast<std::underlying_type_t<Part>>(part);
        } else {
            out << part;
        }
    }

    tuva::ITracer* const tracer_;
    const char *const object_, *const name_;
};

// Also traces the beginning and the end.
struct ScopedOperation : Operation {
    ScopedOperation(tuva::ITracer* tracer, const char* object, const char* name)
        : Operation(tracer, object, name) {
        Trace(" begin");
    }
    ScopedOperation(const ScopedOperation&) = delete;
    ~ScopedOperation() { Trace(" end"); }
};

// Throws unless the result is 0.
inline void CheckOk(tuva::result_t result, std::source_location where = std::source_location::current()) {
    if (result != tuva::sOk) throw tuva::CheckResultFailedException(result, where);
}

// Like tuva::TraceFailure, but for calls that must return exactly 0.
inline tuva::result_t TraceUnlessOk(tuva::ITracer* tracer, tuva::result_t result, const char* expression,
                                    std::source_location where = std::source_location::current()) {
    if (result != tuva::sOk) {
        TUVA_TRACE(tracer, 300) << where.file_name() << ":" << where.line() << "(" << expression
                                << "),(((tuva::sOk) == _result)) failed: result = " << result;
    }
    return result;
}

}  // namespace huxwend_common
