// The choice of the VPN provider, and its reason.
#pragma once

#include <string>

#include "tuva/events.h"
#include "tuva/host/async_controller.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

enum class VpnProviderModeSource : std::uint32_t {
    VpnStatement = 1,      // the user accepted its statement, and it's for sale
    RegionalSettings = 2,  // it's promoted for the product's locale
};

constexpr std::string_view GetName(VpnProviderModeSource source) {
    constexpr std::string_view kNames[] = {"", "VpnStatement", "RegionalSettings"};
    return detail::NameIn(kNames, source);
}

struct VpnProviderMode {
    std::optional<vpn_client_facade::VpnProvider> vpnProvider;  // empty: none could be chosen
    VpnProviderModeSource source = VpnProviderModeSource::RegionalSettings;

    bool operator==(const VpnProviderMode&) const = default;
};

// Returns text like "Pango - source is VpnStatement".
inline std::string ToString(const VpnProviderMode& mode) {
    return std::string(mode.vpnProvider ? GetName(*mode.vpnProvider) : "<None>")
        .append(" - source is ")
        .append(GetName(mode.source));
}

struct IVpnProviderModeCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB4C7DE84};
    virtual tuva::result_t OnVpnProviderModeReceived(const VpnProviderMode& mode) = 0;
};

struct IVpnProviderModeRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x54BF5B6B};
    // Decides again, if necessary after asking the servers. Calls the callback once, on a pool thread, unless
    // the caller or the product's stop cancels the request. Returns 0x80000046 if `callback` is null or
    // `controller` isn't.
    virtual tuva::result_t PerformRequest(IVpnProviderModeCallback* callback,
                                          tuva::InterfacePtr<tuva::IAsyncController>& controller) = 0;
};

// Reports the first decision and every change in order.
struct IVpnProviderModeRequesterEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x998EDEA9};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x9D7B3FC8};
    virtual tuva::result_t OnVpnProviderModeChanged(const VpnProviderMode& mode) = 0;
};

}  // namespace vesp
