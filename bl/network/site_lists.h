// Reads the vendor's sites from the update configuration.
#pragma once

#include <vector>

#include "tuva/host/environment.h"
#include "tuva/service_locator.h"

namespace bl::network {

struct Site {
    tuva::string16_t url;
    tuva::string16_t region = u"unknown";  // in lower case; may contain several
    std::uint32_t weight = 1;
};

// Throws if the environment lacks the path.
tuva::string16_t GetUpdateConfigPath(tuva::IEnvironment* environment);

// Returns the secure sites, then the insecure ones. Throws if the file can't be read.
std::vector<Site> ReadSites(tuva::IServiceLocator& locator, std::u16string_view path);

}  // namespace bl::network
