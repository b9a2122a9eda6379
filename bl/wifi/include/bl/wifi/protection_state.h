// State of the product's Wi-Fi protection, which the partner suite can forbid.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace bl::wifi {

// Describes whether Wi-Fi protection is on and why, and lets another product limit it. A query and
// a change event both carry the same WiFiProtectionStateInfo, so a subscriber can compare a new
// value with the one it read before.
enum class ProtectionState : std::uint32_t { Enable = 0, Disable = 1 };
enum class ProtectionStateReason : std::uint32_t { BySettings = 0, ByOtherProduct = 1 };

// The fixed underlying type can hold any 32-bit number, so a value outside the enum, such as 2,
// gives "Unknown".
constexpr std::string_view GetName(ProtectionState state) {
    return state == ProtectionState::Enable    ? "Enable"
           : state == ProtectionState::Disable ? "Disable"
                                               : "Unknown";
}
constexpr std::string_view GetName(ProtectionStateReason reason) {
    return reason == ProtectionStateReason::BySettings       ? "by settings"
           : reason == ProtectionStateReason::ByOtherProduct ? "by other product"
                                                             : "Unknown";
}

struct WiFiProtectionStateInfo {
    ProtectionState state = ProtectionState::Disable;
    ProtectionStateReason reason = ProtectionStateReason::BySettings;

    // Compares the reason as well: Disable by settings and Disable by another product are
    // different values, though the state is the same.
    bool operator==(const WiFiProtectionStateInfo&) const = default;
};

struct IWiFiProtectionState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC5C4321B};
    virtual tuva::result_t SetAllowableStateByOtherProduct(ProtectionState state) = 0;
    virtual tuva::result_t GetProtectionState(WiFiProtectionStateInfo& info) = 0;
};

struct IWiFiProtectionStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEB54DD68};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x59FE3965};
    virtual tuva::result_t OnProtectionStateChanged(const WiFiProtectionStateInfo& info) = 0;
};

}  // namespace bl::wifi
