// The sites to probe, and in which order.
#pragma once

#include "site_lists.h"

namespace bl::network {

// In lower case: those of the user's region first, and among equals by a draw that follows their weights.
// A configuration that can't be read, or lists none, gives the default ones.
std::vector<tuva::string16_t> BuildPingList(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                            std::u16string_view configPath);

}  // namespace bl::network
