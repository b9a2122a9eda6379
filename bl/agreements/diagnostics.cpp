/*
 * Turns the exception being handled into a trace line and a result code, so that catch-all
 * handlers such as the one in Guard need no catch clauses of their own.
 */
#include "diagnostics.h"

namespace licensing::agreements {

// Call it only while an exception is being handled: otherwise the bare rethrow ends the process.
tuva::result_t AnswerCurrentException(tuva::ITracer* tracer, const char* operation) noexcept {
    const auto trace = [&](const char* kind, const auto& details) {
        TUVA_TRACE(tracer, 300) << "agr_mgr\t\tlicensing::agreements::" << operation << "() " << kind
                                << details;
    };
    try {
        try {
            throw;
        } catch (const tuva::ResultCodeException& error) {
            trace("", error.GetDescription());
            return error.GetResultCode();
        } catch (const tuva::Exception& error) {
            // Without a return, this case continues to eUnspecifiedError at the end.
            trace("tuva::Exception ", error.GetDescription());
        }
    } catch (const std::bad_alloc& error) {  // also thrown by GetDescription
        trace("std::bad_alloc ", error.what());
        return tuva::eOutOfMemory;
    } catch (const std::exception& error) {
        trace("std::exception ", error.what());
    } catch (...) {
        trace("Unknown exception", "");
    }
    return tuva::eUnspecifiedError;
}

}  // namespace licensing::agreements
