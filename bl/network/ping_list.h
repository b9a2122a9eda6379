#pragma once

#include "site_lists.h"

namespace bl::network {

// Returns the URLs to probe, in lower case: first those of the user's region, then all others, each shuffled
// by weight. Returns default URLs if the configuration can't be read or lists none.
std::vector<tuva::string16_t> BuildPingList(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                            std::u16string_view configPath);

}  // namespace bl::network
