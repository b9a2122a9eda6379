// Balloons about the state of the VPN connection.
#pragma once

#include "tuva/host/vpn_service.h"
#include "tuva/structure.h"

namespace vesp {

// One revocation with this tag withdraws them all, so a balloon that should outlive a change of
// connection needs another tag.
inline constexpr std::string_view kVpnConnectionTag = "VpnConnection";  // used by all these balloons

// Each id belongs with one parameter structure below. The push functions take any_struct_t, so the
// compiler won't notice a wrong pair.
inline constexpr std::uint32_t eNtfVpnConnected = 0x400CE;
inline constexpr std::uint32_t eNtfVpnDisconnectedManually = 0x400D5;
inline constexpr std::uint32_t eNtfVpnDisconnected = 0x300CF;
inline constexpr std::uint32_t eNtfVpnCannotConnect = 0x300D0;
inline constexpr std::uint32_t eNtfVpnEndOfLife = 0x300D6;  // also with VpnCannotConnectParams
inline constexpr std::uint32_t eNtfInternetTrafficSuspended = 0x300E0;
inline constexpr std::uint32_t eNtfVpnReconnecting = 0x300E1;
inline constexpr std::uint32_t eNtfVpnUserDnsError = 0x300E2;

struct VpnConnectedParams {
    tuva::string8_t location;
    TUVA_RECORD(VpnConnectedParams, 0xE8DC6A79, location)
};

struct VpnDisconnectedManuallyParams {
    tuva::string8_t location;
    TUVA_RECORD(VpnDisconnectedManuallyParams, 0x79696225, location)
};

// Describes the loss of a tunnel that was up and that the client didn't ask to close.
// `isReconnecting` tells a drop under repair from a final one.
struct VpnDisconnectedParams {
    tuva::string8_t location;
    ConnectionStateReason reason{};
    bool isReconnecting = false;
    TUVA_RECORD(VpnDisconnectedParams, 0xC2A6AEA8, location, reason, isReconnecting)
};

struct VpnCannotConnectParams {
    ConnectionStateReason reason{};
    tuva::string8_t location;  // empty for the optimal location
    bool flag = true;          // used only by the user interface
    bool splitTunneling = false;
    TUVA_RECORD(VpnCannotConnectParams, 0xA72E15D1, reason, location, flag, splitTunneling)
};

// Pushed once a reason's threshold of attempts is reached, not at the first attempt.
struct VpnReconnectingParams {
    ConnectionStateReason reason{};
    TUVA_RECORD(VpnReconnectingParams, 0x10EC344D, reason)
};

// Has no fields, but the push functions still need a record to pass.
struct InternetTrafficSuspendedParams {
    TUVA_RECORD(InternetTrafficSuspendedParams, 0x2CDC9CC9)
};

struct VpnUserDnsErrorParams {
    TUVA_RECORD(VpnUserDnsErrorParams, 0xC7AD8319)
};

}  // namespace vesp
