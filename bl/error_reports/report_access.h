// Whose rights a report file is opened and deleted with: the service's only for what the service would have
// listed itself, else a program could have it read or delete any file.
#pragma once

#include "bl/error_reports/report_types.h"
#include "tuva/exception.h"
#include "tuva/windows/token.h"

namespace bl::error_reports {

class ReportFileAccess {
public:
    // For who asks for the send: the thread still acts for him. Throws.
    explicit ReportFileAccess(tuva::ITracer* tracer);

    // For reading.
    tuva::result_t Open(const error_reporting::ReportFileToSend& file, tuva::windows::Handle& handle) const;
    tuva::result_t Delete(const error_reporting::ReportFileToSend& file) const;

    // What can't be done for the caller isn't done at all.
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
