// Rates connected networks by their algorithms, stored key, name, and reputation.
#pragma once

#include "wlan_connection.h"

namespace bl::wifi {

struct IWlanCategorizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5B5B7A47};
    // Waits for the reputation network. Throws if the network can't be rated.
    virtual NetworkReputation Categorize(const WlanConnectionInfo& connection) = 0;
};

// Reads the file of popular names, which counts as empty if it is missing, too large, or damaged.
tuva::InterfacePtr<IWlanCategorizer> MakeWlanCategorizer(tuva::IServiceLocator& locator);

}  // namespace bl::wifi
