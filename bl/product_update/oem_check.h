// A device may come with the product. Until its user accepts the licence agreement, the product asks a server
// of the device's maker for a newer setup. Only the headers of the answer count: the version is known when
// the setup is there.
#pragma once

#include <memory>
#include <optional>

#include "file_downloader.h"
#include "update_schedules.h"
#include "version_content.h"

namespace bl::product_update {

struct OemAnswer {
    DownloadInfo setup;
    tuva::string16_t url;       // with the user's parameters still to be filled in
    std::uint32_t request = 0;  // its number
};

class OemCheck {
public:
    OemCheck(UpdateValues& values, UpdateSchedules& schedules, tuva::IServiceLocator& locator,
             tuva::ITracer* tracer)
        : values_(values), schedules_(schedules), locator_(locator), tracer_(tracer) {}

    void Schedule();
    // When it is time. Takes as long as the server does; empty when there is nothing to go on with.
    std::optional<OemAnswer> Ask();
    // Ends the request that runs, and allows no other. Any thread.
    void Stop();

    // False for a page about an error, and for the setup that is known already.
    bool IsUsable(const OemAnswer& answer) const;
    static VersionContent Announce(const OemAnswer& answer);

private:
    std::shared_ptr<FileDownloader> Begin();  // null after the stop

    UpdateValues& values_;
    UpdateSchedules& schedules_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;

    std::mutex mutex_;  // guards the rest
    bool stopped_ = false;
    std::shared_ptr<FileDownloader> request_;
};

}  // namespace bl::product_update
