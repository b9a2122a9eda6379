// Identifies the user and the machine to the portal.
#pragma once

#include "tuva/host/portal_client.h"

// Implemented by the host's portal client.
struct ITolkClientInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCC2552BB};
    virtual tuva::result_t GetConnectionStatus(tolk::ConnectionStatus& status) = 0;
    virtual tuva::result_t GetUserId(tuva::string8_t& guid) = 0;
};

namespace tolk::facade {

struct DeviceInfo {
    tuva::string8_t hardwareId;  // a GUID in braces
    tuva::string16_t computerName;
    std::uint32_t deviceType = 0;
    std::uint32_t osKind = 0;  // 1 for workstations, otherwise 6
    tuva::string8_t osName;
    tuva::string8_t callersTexts[2];  // not changed by the provider
    tuva::string8_t zivaId;
};

struct IDeviceInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF6AC6B63};
    virtual tuva::result_t GetDeviceInfo(DeviceInfo& info) = 0;  // `hardwareId` may be empty
};

// Implemented by the same object. This ID looks like the machine's ID but is a different one.
struct IDeviceHardwareId : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x022C05E7};
    virtual tuva::result_t GetHardwareId(tuva::string8_t& id) = 0;
};

}  // namespace tolk::facade
