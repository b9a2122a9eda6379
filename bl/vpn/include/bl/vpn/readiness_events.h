// Events for the VPN's readiness.
#pragma once

#include "bl/vpn/readiness.h"
#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

constexpr std::string_view GetName(VpnReadinessState state) {
    constexpr std::string_view kNames[] = {"Ready", "CheckInProgress", "", "NetworkError", "InfraError"};
    return detail::NameIn(kNames, state);
}

// Reports every change in order. From Connecting until ten seconds after Disconnected, reports only Ready.
struct IVpnReadinessStateProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3F5F7622};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xE0FDB03A};
    virtual tuva::result_t OnReadinessStateChanged(VpnReadinessState state) = 0;
};

}  // namespace vesp
