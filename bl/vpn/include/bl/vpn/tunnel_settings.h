// What a tunnel is made with: the user's choices, as far as Windows and the provider allow them.
#pragma once

#include "bl/vpn_features/product_settings.h"
#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

// --- Protocols

using ProtocolChoices = tuva::vector_t<ProtocolChoice>;

struct IVpnProtocolAvailabilityProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x860A28D8};
    // Auto is among them, and the first, when there is a choice.
    virtual tuva::result_t GetProtocols(ProtocolChoices& protocols) = 0;
};

// Every change, in their order.
struct IVpnProtocolAvailabilityProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE4CBD27F}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnAvailableProtocolsChanged(const ProtocolChoices& protocols) = 0;
};

// --- Each of these three writes its answer only when the result is 0

struct IVpnProtocolSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D8E7ACE};
    // The chosen one, or else the first that is available. Fails when there is none, and for Hydra.
    virtual tuva::result_t GetProtocol(VpnProtocol& protocol) = 0;
};

struct IVpnDnsServerSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF8BC222B};
    virtual tuva::result_t GetDnsServer(tuva::string8_t& server) = 0;  // 1: none of the user's applies
};

struct IVpnMtuSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6CD9EE95};
    virtual tuva::result_t GetSize(std::uint32_t& bytes) = 0;  // 0 bytes: the client's own
};

// --- Split tunnelling

struct ISplitTunnelingSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEFC9DF9B};
    // Mode 0: the applications go around the tunnel; 1: only they use it. The result 1: it doesn't apply.
    virtual tuva::result_t GetSettings(vpn_client_facade::SplitTunnelingSettings& settings) = 0;
};

struct ISplitTunnelingSupportState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4F63F56D};
    virtual tuva::result_t IsSplitTunnelingSupported() = 0;  // 1: the host can't bind applications
};

}  // namespace vesp
