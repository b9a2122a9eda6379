// Looks for a newer setup of a preinstalled product until the user accepts the license agreement. Requests
// only headers, so the version is unknown until the setup is downloaded.
#pragma once

#include <memory>
#include <optional>

#include "file_downloader.h"
#include "update_schedules.h"
#include "version_content.h"

namespace bl::product_update {

struct OemAnswer {
    DownloadInfo setup;
    tuva::string16_t url;       // user parameters not filled in yet
    std::uint32_t request = 0;  // request number
};

class OemCheck {
public:
    OemCheck(UpdateValues& values, UpdateSchedules& schedules, tuva::IServiceLocator& locator,
             tuva::ITracer* tracer)
        : values_(values), schedules_(schedules), locator_(locator), tracer_(tracer) {}

    void Schedule();
    // Call this when the schedule fires. Waits for the server. Returns `std::nullopt` if there is no
    // successful answer with an ETag.
    std::optional<OemAnswer> Ask();
    // Ends the current request and prevents others. Can be called on any thread.
    void Stop();

    // Returns false for an error page, and for a setup that is already known.
    bool IsUsable(const OemAnswer& answer) const;
    static VersionContent Announce(const OemAnswer& answer);

private:
    std::shared_ptr<FileDownloader> Begin();  // null after `Stop`

    UpdateValues& values_;
    UpdateSchedules& schedules_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;

    std::mutex mutex_;  // guards the rest
    bool stopped_ = false;
    std::shared_ptr<FileDownloader> request_;
};

}  // namespace bl::product_update
