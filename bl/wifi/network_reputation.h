// The reputation network's half of a rating.
#pragma once

#include "wlan_connection.h"

namespace bl::wifi {

struct ZephReputation {
    bool available = false;  // it has answered
    bool loud = false;       // with a verdict that counts
    bool overrides = false;  // even against the local one
    std::uint32_t category = 0;
    WlanSecuringType securingType = WlanSecuringType::Unknown;
    tuva::vector_t<WlanSecurityFlaw> flaws;  // only those that it knows better than the machine
};

// Waits for the answer, five seconds unless the product is set to wait for ever. Throws when the request
// can't be made, or the answer names an unknown flaw.
ZephReputation RequestZephReputation(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                     const WlanConnectionInfo& connection);

}  // namespace bl::wifi
