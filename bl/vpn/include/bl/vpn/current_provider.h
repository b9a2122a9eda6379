// The VPN provider that the product currently works with.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

using KnownVpnProvider = std::optional<vpn_client_facade::VpnProvider>;

struct ICurrentVpnProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5C0E71A9};
    // Returns the provider that was chosen last (`VpnProviderMode`), even in an earlier run, or else that of
    // the accepted statement, if any. Never waits, so it can be called under any lock.
    virtual KnownVpnProvider GetProvider() = 0;
};

// Reports every change in order, but not the provider known at startup.
struct ICurrentVpnProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9A41D3B6};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x27F58C4D};
    virtual tuva::result_t OnCurrentVpnProviderChanged(KnownVpnProvider before, KnownVpnProvider now) = 0;
};

}  // namespace vesp
