// Opens and deletes report files. Uses the service's rights only for files that the service itself lists or
// adds, and the caller's for all others, so that callers can't use the service to access other files.
#pragma once

#include "bl/error_reports/report_types.h"
#include "tuva/exception.h"
#include "tuva/windows/token.h"

namespace bl::error_reports {

class ReportFileAccess {
public:
    // Stores the identity of the calling thread, which must still impersonate the caller. Throws on failure.
    explicit ReportFileAccess(tuva::ITracer* tracer);

    // Opens the file for reading.
    tuva::result_t Open(const error_reporting::ReportFileToSend& file, tuva::windows::Handle& handle) const;
    tuva::result_t Delete(const error_reporting::ReportFileToSend& file) const;

    // Doesn't run `action` if impersonating the caller fails.
    template <class Action>
    tuva::result_t AsCaller(Action&& action) const {
        return tuva::Guarded(tracer_.get(), [&] {
            const tuva::windows::ImpersonationScope scope(caller_);
            return action();
        });
    }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    tuva::windows::AccessToken caller_;
};

}  // namespace bl::error_reports
