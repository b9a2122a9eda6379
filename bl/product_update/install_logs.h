// Deletes the logs of a setup. After a failure, it may first offer to send them to the vendor.
#pragma once

#include "bl/product_update/error_report.h"
#include "tuva/service_locator.h"
#include "update_values.h"

namespace bl::product_update {

class InstallLogs {
public:
    InstallLogs(UpdateValues& values, tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : values_(values), locator_(locator), tracer_(tracer) {}

    void Keep(const tuva::vector_t<tuva::string16_t>& paths) { paths_ = paths; }
    // Reports only a random sample, and at most once in 182 days.
    void ReportIfDue(IErrorReportStarter& reports);
    // Keeps the logs in test mode and while tracing is on.
    void Delete();

private:
    UpdateValues& values_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    tuva::vector_t<tuva::string16_t> paths_;
};

}  // namespace bl::product_update
