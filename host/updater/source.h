// Update sources: folders of the machine, and websites.
#pragma once

#include <stop_token>
#include <vector>

#include "ostrel/records/updater.h"
#include "pieces.h"
#include "tuva/service_locator.h"

namespace host::updater {

struct Source {
    tuva::string16_t address;  // a path or a URL
    bool isFolder = false;

    tuva::string16_t ShownName() const;  // without user name and password
};

// Returns the task's enabled sources, then those of the module.
std::vector<Source> ListSources(const ost::UpdaterTaskSettings& task, tuva::IServiceLocator& locator);

tuva::string16_t PathWithin(std::u16string_view folder, std::u16string_view location);

// Reads from the sources of one run.
class Fetcher {
public:
    // Only requests over TLS contain the identity.
    Fetcher(tuva::IServiceLocator& locator, tuva::string16_t identity, std::stop_token stop)
        : locator_(locator), identity_(std::move(identity)), stop_(std::move(stop)) {}

    // Throws 0x80000051 after a stop, and 0x80000078 instead of passing more than `limit` bytes to `take`.
    void Fetch(const Source& source, std::u16string_view location, std::uint64_t limit,
               const TakePiece& take) const;

private:
    void Download(const tuva::string16_t& url, const TakePiece& take) const;

    tuva::IServiceLocator& locator_;
    const tuva::string16_t identity_;
    const std::stop_token stop_;
};

void CheckStop(const std::stop_token& stop);  // throws 0x80000051

}  // namespace host::updater
