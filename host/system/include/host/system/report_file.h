// The product's reports: one file of the machine. A line is the id of a record, a blank, and the record as
// JSON.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "tuva/host/event_reports.h"
#include "tuva/service_locator.h"

namespace host {

class Host;

// host.Get<ReportFile>(). Any thread.
class ReportFile final : public tuva::Implements<tuva::IEventReportWriter> {
public:
    explicit ReportFile(Host& host);

    tuva::result_t WriteReport(tuva::anydescrptr_t report) override;
    // What was written survives a loss of power from now on.
    tuva::result_t Flush();
    // A report that is written meanwhile is whole or gone.
    tuva::result_t Clear();

    // The oldest first. Throws when the file can't be read.
    std::vector<std::string> Lines() const;
    const tuva::string16_t& path() const { return path_; }

private:
    tuva::IServiceLocator& locator_;
    const tuva::string16_t path_;
    mutable std::mutex mutex_;  // guards the file
};

}  // namespace host
