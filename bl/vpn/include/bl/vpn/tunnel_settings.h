// Settings for new tunnels. Windows and the VPN provider limit the user's choices.
#pragma once

#include "bl/vpn_features/product_settings.h"
#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

// --- Protocols

using ProtocolChoices = tuva::vector_t<ProtocolChoice>;

struct IVpnProtocolAvailabilityProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x860A28D8};
    // If there are several protocols, `Auto` comes first.
    virtual tuva::result_t GetProtocols(ProtocolChoices& protocols) = 0;
};

// Reports changes in order, except those that GetProtocols finds first.
struct IVpnProtocolAvailabilityProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE4CBD27F}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnAvailableProtocolsChanged(const ProtocolChoices& protocols) = 0;
};

// --- These three interfaces set their output only if they return 0

struct IVpnProtocolSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D8E7ACE};
    // Returns the user's choice if it's available, else the first available protocol. Fails if there is none,
    // or if the choice is Hydra.
    virtual tuva::result_t GetProtocol(VpnProtocol& protocol) = 0;
};

struct IVpnDnsServerSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF8BC222B};
    virtual tuva::result_t GetDnsServer(tuva::string8_t& server) = 0;  // 1: the user's DNS server isn't used
};

struct IVpnMtuSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6CD9EE95};
    virtual tuva::result_t GetSize(std::uint32_t& bytes) = 0;  // 0 bytes: the client's default
};

// --- Split tunneling

struct ISplitTunnelingSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEFC9DF9B};
    // In mode 0 the applications bypass the tunnel; in mode 1 only they use it. Returns 1 if it isn't split.
    virtual tuva::result_t GetSettings(vpn_client_facade::SplitTunnelingSettings& settings) = 0;
};

struct ISplitTunnelingSupportState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4F63F56D};
    virtual tuva::result_t IsSplitTunnelingSupported() = 0;  // 1: the host can't bind applications
};

}  // namespace vesp
