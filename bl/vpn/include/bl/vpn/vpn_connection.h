// The product connects, reconnects, and disconnects the VPN only through these interfaces.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/events.h"

namespace vesp {

struct IVpnConnectionController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x877F2E8E};
    // Returns 1 if the request was refused or there is nothing to do.
    virtual tuva::result_t ConnectAsync(const ConnectionSettings& settings) = 0;
    // Returns when the VPN is off (fails after 60 seconds) or all traffic is blocked (fails after 30).
    // Handlers of the connection's events must not call this.
    virtual tuva::result_t Disconnect(const DisconnectSettings& settings) = 0;
    virtual tuva::result_t GetConnectionInfo(ConnectionInfo& info) = 0;
    // Returns the service's end-of-life notice, or an empty text.
    virtual tuva::result_t GetEndOfLifeText(tuva::string8_t& text) = 0;
};

// The VPN's location, or the planned one while the old tunnel still has to end.
struct IVpnConnectionGoal : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6B0E93D4};
    // Returns a request for the same locations, or 1 if the VPN is off or disconnecting, and nothing is
    // planned.
    virtual tuva::result_t GetGoal(ConnectionSettings& goal, bool& isPlanned) = 0;
    // Makes a new connection to the same locations, with the current settings. Returns 1 if there is no goal,
    // or if the request is refused.
    virtual tuva::result_t Rebuild() = 0;
};

// Reports events in order, one at a time. Subscribers override what they need.
struct IVpnConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x585F1A7D};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xCCDE9DD5};
    virtual tuva::result_t OnConnectionStateChanged(ConnectionState /*before*/,
                                                    const ConnectionInfo& /*now*/) {
        return tuva::sOk;
    }
    // Reports every request, even one that is refused afterwards.
    virtual tuva::result_t OnConnectionInitiated(const ConnectionSettings&) { return tuva::eNotImplemented; }
    // Code 0: the user's DNS server fails.
    virtual tuva::result_t OnConnectionEvent(std::uint32_t /*code*/) { return tuva::eNotImplemented; }
    virtual tuva::result_t OnReconnectionAttempt(const ConnectionInfo&,
                                                 const vpn_client_facade::ReconnectionAttempt&) {
        return tuva::eNotImplemented;
    }
};

// Lets subscribers refuse a connection before it's made.
struct IConnectionDecider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5E4B984};
    virtual bool ShouldSuppressConnection(const ConnectionSettings& settings) = 0;
};

// Converts a request to settings for the VPN client.
struct IVpnConnectionSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD3F31CC5};
    virtual tuva::result_t GetSettings(const ConnectionSettings& request,
                                       vpn_client_facade::ConnectionSettings& settings) = 0;
};

}  // namespace vesp
