// The logs that a setup has written. After a failure the user may send them to the maker; else they go.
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
    // Not every time, and at most twice a year: it bothers the user.
    void ReportIfDue(IErrorReportStarter& reports);
    // Unless somebody looks for faults here.
    void Delete();

private:
    UpdateValues& values_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    tuva::vector_t<tuva::string16_t> paths_;
};

}  // namespace bl::product_update
