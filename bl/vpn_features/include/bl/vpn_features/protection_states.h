// States of ad blocking and tracker blocking in the VPN tunnel.
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

// "ByDov": the partner suite decides, and the tunnel leaves any blocking to it.
enum class AntiBannerState : std::uint32_t { Enabled = 0, EnabledByDov = 1, Disabled = 2, DisabledByDov = 3 };
// The values 0 to 3 mean the same as in AntiBannerState, but MonitorByDov exists only here, so
// code that handles both kinds of state needs a fifth case for tracking.
enum class AntiTrackingState : std::uint32_t {
    Enabled = 0,
    EnabledByDov = 1,
    Disabled = 2,
    DisabledByDov = 3,
    MonitorByDov = 4,
};

// The table is in the order of the enumerators' values: Disabled is 2, so its name is the third
// entry. A new state needs its name at the matching position.
constexpr std::string_view GetName(AntiBannerState state) {
    constexpr std::string_view kNames[] = {"Enabled", "EnabledByDov", "Disabled", "DisabledByDov"};
    return detail::NameIn(kNames, state);
}
constexpr std::string_view GetName(AntiTrackingState state) {
    constexpr std::string_view kNames[] = {"Enabled", "EnabledByDov", "Disabled", "DisabledByDov",
                                           "MonitorByDov"};
    return detail::NameIn(kNames, state);
}

// The ID is a template parameter because each state type needs an interface ID of its own. The
// aliases below fix the pairs.
template <class State, tuva::InterfaceId Id>
struct IProtectionStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid = Id;
    virtual tuva::result_t GetState(State& state) = 0;
};
using IAntiBannerStateProvider = IProtectionStateProvider<AntiBannerState, tuva::InterfaceId{0xE64E0E6E}>;
using IAntiTrackingStateProvider = IProtectionStateProvider<AntiTrackingState, tuva::InterfaceId{0x01F31AE1}>;

// Fired for every change, in order.
template <class State, tuva::InterfaceId SubscriptionId>
struct IProtectionStateEvents : tuva::IObject {
    // Subscribers use the same ID for the interface and for the subscription, unlike
    // IVpnStatementProviderEvents, which has two different ones.
    static constexpr tuva::InterfaceId kIid = SubscriptionId, kSubscriptionIid = SubscriptionId;
    virtual tuva::result_t OnProtectionStateChanged(State state) = 0;
};
using IAntiBannerStateProviderEvents = IProtectionStateEvents<AntiBannerState, tuva::InterfaceId{0xB0A952DA}>;
using IAntiTrackingStateProviderEvents =
    IProtectionStateEvents<AntiTrackingState, tuva::InterfaceId{0xDD7F48C4}>;

}  // namespace vesp
