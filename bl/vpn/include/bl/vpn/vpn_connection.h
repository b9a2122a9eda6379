// The one road by which the product connects, reconnects and disconnects the VPN.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/events.h"

namespace vesp {

struct IVpnConnectionController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x877F2E8E};
    // 0: it connects; 1: the request was refused, or there is nothing to do.
    virtual tuva::result_t ConnectAsync(const ConnectionSettings& settings) = 0;
    // Returns when the VPN is off, or all traffic is blocked; fails when that takes longer than a minute. Not
    // for the handlers of its events.
    virtual tuva::result_t Disconnect(const DisconnectSettings& settings) = 0;
    virtual tuva::result_t GetConnectionInfo(ConnectionInfo& info) = 0;
    // The service's notice that it comes to its end; empty without one.
    virtual tuva::result_t GetEndOfLifeText(tuva::string8_t& text) = 0;
};

// Where the VPN leads, or will as soon as the old tunnel is out of the way.
struct IVpnConnectionGoal : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6B0E93D4};
    // A request for the same places. 1: the VPN is off, or about to be.
    virtual tuva::result_t GetGoal(ConnectionSettings& goal, bool& isPlanned) = 0;
    // Leads there with a new connection, which has today's settings. 1: as above, or the request was refused.
    virtual tuva::result_t Rebuild() = 0;
};

// Told one after the other, in the order in which things happened. A subscriber overrides what it needs.
struct IVpnConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x585F1A7D};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xCCDE9DD5};
    virtual tuva::result_t OnConnectionStateChanged(ConnectionState /*before*/,
                                                    const ConnectionInfo& /*now*/) {
        return tuva::sOk;
    }
    // Every request, also one that is refused afterwards.
    virtual tuva::result_t OnConnectionInitiated(const ConnectionSettings&) { return tuva::eNotImplemented; }
    // Code 0: the user's DNS server fails.
    virtual tuva::result_t OnConnectionEvent(std::uint32_t /*code*/) { return tuva::eNotImplemented; }
    virtual tuva::result_t OnReconnectionAttempt(const ConnectionInfo&,
                                                 const vpn_client_facade::ReconnectionAttempt&) {
        return tuva::eNotImplemented;
    }
};

// Asked before every connection. Its subscribers may refuse.
struct IConnectionDecider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5E4B984};
    virtual bool ShouldSuppressConnection(const ConnectionSettings& settings) = 0;
};

// Turns a request into what the VPN client needs to connect.
struct IVpnConnectionSettingsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD3F31CC5};
    virtual tuva::result_t GetSettings(const ConnectionSettings& request,
                                       vpn_client_facade::ConnectionSettings& settings) = 0;
};

}  // namespace vesp
