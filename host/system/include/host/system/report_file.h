// Writes the product's reports to a file on the machine. Each line has the ID of the record's type, a space,
// and the record as JSON.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "tuva/host/event_reports.h"
#include "tuva/service_locator.h"

namespace host {

class Host;

// Returned by host.Get<ReportFile>(). Thread-safe.
class ReportFile final : public tuva::Implements<tuva::IEventReportWriter> {
public:
    explicit ReportFile(Host& host);

    tuva::result_t WriteReport(tuva::anydescrptr_t report) override;
    // Makes sure that the reports written so far survive a power failure.
    tuva::result_t Flush();
    // A report written at the same time is either kept completely or cleared.
    tuva::result_t Clear();

    // Returns the reports, oldest first. Throws if the file can't be read.
    std::vector<std::string> Lines() const;
    const tuva::string16_t& path() const { return path_; }

private:
    tuva::IServiceLocator& locator_;
    const tuva::string16_t path_;
    mutable std::mutex mutex_;  // guards the file
};

}  // namespace host
