// The VPN provider that the product works with at this moment.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

using KnownVpnProvider = std::optional<vpn_client_facade::VpnProvider>;

struct ICurrentVpnProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5C0E71A9};
    // That of the last provider mode that named one, also in an earlier run. Before any, that of the accepted
    // statement, else none. It never waits, and so may be asked under any lock.
    virtual KnownVpnProvider GetProvider() = 0;
};

// Every change, in their order. What is known from the start is none.
struct ICurrentVpnProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9A41D3B6};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x27F58C4D};
    virtual tuva::result_t OnCurrentVpnProviderChanged(KnownVpnProvider before, KnownVpnProvider now) = 0;
};

}  // namespace vesp
