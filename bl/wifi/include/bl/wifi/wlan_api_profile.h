// The profile that Windows uses for a connection. It may hold the network's key.
#pragma once

#include "tuva/host/wlan.h"
#include "tuva/secure.h"

namespace bl::wifi {

struct IWlanApiProfile : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB8EDE4DC};
    // As a block of tuva::IDataProtector. 0x8000004C: no adapter is connected by a profile of that name.
    virtual tuva::result_t GetProfileXml(const network_services::WlanConnectionInfo& connection,
                                         tuva::SecureBytes& protectedXml) = 0;
};

}  // namespace bl::wifi
