// Rates a connected network: by its algorithms, its stored key, its name, and the reputation network.
#pragma once

#include "wlan_connection.h"

namespace bl::wifi {

struct IWlanCategorizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5B5B7A47};
    // Waits for the reputation network. Throws when the network can't be rated.
    virtual NetworkReputation Categorize(const WlanConnectionInfo& connection) = 0;
};

// Reads the file of popular names. Throws when that is too big or damaged; a missing one is empty.
tuva::InterfacePtr<IWlanCategorizer> MakeWlanCategorizer(tuva::IServiceLocator& locator);

}  // namespace bl::wifi
