// Advertising and tracking can be blocked inside the tunnel: what the provider offers, and what is wanted.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/events.h"

namespace vesp {

using ProtectionFeatures = tuva::vector_t<ProtectionFeature>;

struct IProtectionFeaturesProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3EB7D554};
    // As the servers told them last; 1 before they have. Every call asks them again.
    virtual tuva::result_t GetFeatures(ProtectionFeatures& features) = 0;
};

// The first list and every change, in their order.
struct IProtectionFeaturesProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2122DD8C}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnProtectionFeaturesChanged(const ProtectionFeatures& features) = 0;
};

// "ByDov": the partner's suite decides, and does the work itself.
enum class AntiBannerState : std::uint32_t { Enabled = 0, EnabledByDov = 1, Disabled = 2, DisabledByDov = 3 };
enum class AntiTrackingState : std::uint32_t {
    Enabled = 0,
    EnabledByDov = 1,
    Disabled = 2,
    DisabledByDov = 3,
    MonitorByDov = 4,
};

constexpr std::string_view GetName(AntiBannerState state) {
    constexpr std::string_view kNames[] = {"Enabled", "EnabledByDov", "Disabled", "DisabledByDov"};
    return detail::NameIn(kNames, state);
}
constexpr std::string_view GetName(AntiTrackingState state) {
    constexpr std::string_view kNames[] = {"Enabled", "EnabledByDov", "Disabled", "DisabledByDov",
                                           "MonitorByDov"};
    return detail::NameIn(kNames, state);
}

template <class State, tuva::InterfaceId Id>
struct IProtectionStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid = Id;
    virtual tuva::result_t GetState(State& state) = 0;
};
using IAntiBannerStateProvider = IProtectionStateProvider<AntiBannerState, tuva::InterfaceId{0xE64E0E6E}>;
using IAntiTrackingStateProvider = IProtectionStateProvider<AntiTrackingState, tuva::InterfaceId{0x01F31AE1}>;

// Every change, in their order.
template <class State, tuva::InterfaceId SubscriptionId>
struct IProtectionStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid = SubscriptionId, kSubscriptionIid = SubscriptionId;
    virtual tuva::result_t OnProtectionStateChanged(State state) = 0;
};
using IAntiBannerStateProviderEvents = IProtectionStateEvents<AntiBannerState, tuva::InterfaceId{0xB0A952DA}>;
using IAntiTrackingStateProviderEvents =
    IProtectionStateEvents<AntiTrackingState, tuva::InterfaceId{0xDD7F48C4}>;

}  // namespace vesp
