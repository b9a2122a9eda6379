// Reads the profile that Windows uses for a connection. It can contain the network's key.
#pragma once

#include "tuva/host/wlan.h"
#include "tuva/secure.h"

namespace bl::wifi {

struct IWlanApiProfile : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB8EDE4DC};
    // Returns the profile protected by tuva::IDataProtector, or 0x8000004C if no connected adapter uses it.
    virtual tuva::result_t GetProfileXml(const network_services::WlanConnectionInfo& connection,
                                         tuva::SecureBytes& protectedXml) = 0;
};

}  // namespace bl::wifi
