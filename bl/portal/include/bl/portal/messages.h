// Messages exchanged with the portal.
#pragma once

#include "tuva/structure.h"

namespace bl::portal {

// Describes the sender. FillCommonInfo fills it in.
struct PortalMessage {
    tuva::string8_t productVersion, reserved;
    std::uint32_t osCode = 0, deviceType = 0;
    tuva::DateTime time;
    std::int64_t utcOffset = 0;  // local time minus UTC, in ticks
    TUVA_RECORD(PortalMessage, 0xAFD1F113, productVersion, reserved, osCode, deviceType, time, utcOffset)
};

struct NewDeviceMessage {
    PortalMessage common;
    std::uint64_t deviceId = 0;
    TUVA_RECORD(NewDeviceMessage, 0x15532723, common, deviceId)
};

struct RegisterAccountMessage {
    PortalMessage common;
    tuva::string8_t userId, oneTimePassword;
    TUVA_RECORD(RegisterAccountMessage, 0xE7151D9F, common, userId, oneTimePassword)
};

}  // namespace bl::portal
