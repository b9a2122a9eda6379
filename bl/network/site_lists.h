// The maker's web sites, as the update configuration lists them.
#pragma once

#include <vector>

#include "tuva/host/environment.h"
#include "tuva/service_locator.h"

namespace bl::network {

struct Site {
    tuva::string16_t url;
    tuva::string16_t region = u"unknown";  // in lower case; may name several
    std::uint32_t weight = 1;
};

// Throws when the installation doesn't say where it is.
tuva::string16_t GetUpdateConfigPath(tuva::IEnvironment* environment);

// The secure sites, then the insecure ones. Throws when the file can't be read.
std::vector<Site> ReadSites(tuva::IServiceLocator& locator, std::u16string_view path);

}  // namespace bl::network
