// Notices about the user's account, the reputation network, and the product's own settings.
#pragma once

#include "bl/network/zeph.h"

namespace bl::vpn_features {

inline constexpr std::uint32_t eNtfNewDeviceInAccount = 0x400DF;
struct NewDeviceInAccountParams {
    std::uint64_t value = 0;  // ID of the device
    TUVA_RECORD(NewDeviceInAccountParams, 0x4A0C1D42, value)
};

inline constexpr std::uint32_t eNtfNotificationSettingsReset = 0x400D7;
struct NotificationSettingsResetParams {
    TUVA_RECORD(NotificationSettingsResetParams, 0xD906C453)
};

// Shown in the product's window while the user must accept a national segment of the reputation network.
inline constexpr std::string_view kSwitchedZephSegmentTag =
    "SwitchedZephSegmentNotificationsLogic.SwitchedZEPHSegment";
struct SwitchedZephSegmentParams {
    product_platform::ZephSegmentKind kind = product_platform::ZephSegmentKind::National;
    tuva::string8_t name;
    TUVA_RECORD(SwitchedZephSegmentParams, 0x06535790, kind, name)
};

struct ISwitchedZephSegmentNotifications : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x04B16AEB};
    // Called when the user accepts the segment in the product's window.
    virtual tuva::result_t OnSegmentAccepted(product_platform::ZephSegmentKind kind,
                                             std::string_view name) = 0;
};

}  // namespace bl::vpn_features
