// The reputation network's part of a rating.
#pragma once

#include "wlan_connection.h"

namespace bl::wifi {

struct ZephReputation {
    bool available = false;  // the reputation network has answered
    bool loud = false;       // the verdict counts
    bool overrides = false;  // the verdict replaces even a local one
    std::uint32_t category = 0;
    WlanSecuringType securingType = WlanSecuringType::Unknown;
    tuva::vector_t<WlanSecurityFlaw> flaws;  // only PublicNetwork and PopularSSID
};

// Waits up to five seconds for the answer, or without a limit if the product is configured that way. Traces
// failures and returns a reputation that isn't `available`.
ZephReputation RequestZephReputation(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                     const WlanConnectionInfo& connection);

}  // namespace bl::wifi
