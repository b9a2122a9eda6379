// The facade: the product's only access to the host's VPN client.
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vpn_client_facade {

// --- The connection -----------------------------------------------------------------------------------

// Only for the VpnConnection logic. Others use `vesp::IVpnConnectionController`.
struct IVpnConnectionController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2CBB46BB};
    // Returns 0x80010105 unless the last connection, if any, is Disconnected or TrafficLeakPrevention. Throws
    // if the client fails.
    virtual tuva::result_t Connect(const ConnectionSettings& settings) = 0;
    // The next three functions return 0x8000004C without a connection.
    virtual tuva::result_t GetConnectionInfo(ConnectionInfo& info) = 0;
    virtual tuva::result_t BlockInternetTraffic() = 0;
    virtual tuva::result_t Disconnect(vesp::ConnectionStateReason reason) = 0;
};

// Passes on the client's reports, on the client's threads.
struct IVpnConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x145E608E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x3424306B};
    virtual tuva::result_t OnStateChanged(vesp::ConnectionState state, vesp::ConnectionStateReason reason,
                                          const tuva::string8_t& text) = 0;
    virtual tuva::result_t OnReconnectionAttempt(const ReconnectionAttempt& attempt) = 0;
    virtual tuva::result_t OnConnectionEvent(std::uint32_t event) = 0;
};

// --- Requests to the VPN's servers --------------------------------------------------------------------

enum class RequestKind : std::uint32_t {
    Regions = 2,
    ProxyRegions = 3,
    KnownProblems = 4,
    VpnProviderSettings = 5,
    Features = 6,
    Profiles = 7,
    ProfileRegions = 8,
    VpnConnection = 9,  // not a request: a refused connection
};

constexpr std::string_view GetName(RequestKind kind) {
    constexpr std::string_view kNames[] = {
        "",         "",         "Regions",        "ProxyRegions", "KnownProblems", "VpnProviderSettings",
        "Features", "Profiles", "ProfileRegions", "VpnConnection"};
    return vesp::detail::NameIn(kNames, kind);
}

// The requesters only start requests; answers arrive as events. They return 0 if a request was sent or isn't
// supported, 1 if it's already in flight, 0x80000066 if it isn't allowed, and 0x8000006A if the product is
// stopping.
struct IRegionsRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC5B376B1};
    virtual tuva::result_t GetRegions() = 0;
    virtual tuva::result_t GetProxyRegions() = 0;
    virtual tuva::result_t GetAvailableProfiles() = 0;
    virtual tuva::result_t GetProfileRegions(const tuva::string8_t& profile) = 0;
};
struct IRegionsRequesterEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6E3EA56D};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x6FBB2C7A};
    virtual tuva::result_t OnRegionsReceived(const Regions& regions) = 0;
    virtual tuva::result_t OnProxyRegionsReceived(const Regions& regions) = 0;
    virtual tuva::result_t OnAvailableProfilesReceived(const Profiles& profiles) = 0;
    virtual tuva::result_t OnProfileRegionsReceived(const tuva::string8_t& profile,
                                                    const Regions& regions) = 0;
};

struct IFeaturesRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x09FF4C69};
    virtual tuva::result_t GetFeatures() = 0;
};
struct IFeaturesRequesterEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFA62D4A1};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x31E8412C};
    virtual tuva::result_t OnFeaturesReceived(const Features& features) = 0;
};

struct IKnownProblemsRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA244BB6F};
    virtual tuva::result_t GetProblems(const KnownProblemsParams& params) = 0;
};
struct IKnownProblemsRequesterEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEFE56D2A};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xE6F5DF82};
    virtual tuva::result_t OnKnownProblemsReceived(const std::optional<InfraProblem>& problem) = 0;
};

struct IVpnProviderSettingsRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD6E858BB};
    virtual tuva::result_t GetSettings(const ProviderSettingsParams& params) = 0;
};
struct IVpnProviderSettingsRequesterEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x62D0A9FA};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xB2F91BF8};
    virtual tuva::result_t OnSettingsReceived(const ProviderSettingsList& settings) = 0;
};

enum requests_block_reason : std::uint32_t {
    VpnProviderIsDisabled = 1,  // because of a known problem
};

struct IFacadeConfigurator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x15AE7F1E};
    virtual tuva::result_t SetPreferredVpnProvider(VpnProvider provider) = 0;
    // In both functions, `reason` is a bit mask.
    virtual tuva::result_t BlockRequests(std::uint32_t reason) = 0;
    virtual tuva::result_t RemoveBlockRequests(std::uint32_t reason) = 0;
};

}  // namespace vpn_client_facade
