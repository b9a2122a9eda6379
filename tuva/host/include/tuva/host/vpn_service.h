// The host's VPN client, which maintains the tunnel and queries the VPN's servers.
//
// It delivers answers and events on its own threads, never from within a call.
#pragma once

#include <optional>
#include <string_view>

#include "tuva/vector.h"

namespace vesp {

enum class ConnectionState : std::uint32_t {
    Connecting = 0,
    Reconnecting = 1,  // the tunnel was lost
    Connected = 2,
    Disconnected = 3,
    TrafficLeakPrevention = 4,  // no tunnel, and Internet traffic is blocked
};

// The states aren't split in two by these tests: in TrafficLeakPrevention, both IsConnected and
// IsDisconnected are false although there is no tunnel. Don't write one as the negation of the
// other.
constexpr bool IsConnected(ConnectionState state) {
    return state == ConnectionState::Connected;
}
constexpr bool IsDisconnected(ConnectionState state) {
    return state == ConnectionState::Disconnected;
}
constexpr bool IsTrafficLeakPrevention(ConnectionState state) {
    return state == ConnectionState::TrafficLeakPrevention;
}

// 1 and 4 are unused, and the table in GetName has empty strings at these positions. A new reason
// needs a name at the index equal to its value.
enum class ConnectionStateReason : std::uint32_t {
    ClientRequest = 0,
    NetworkError = 2,
    EndOfLife = 3,
    ServiceError = 5,
    RegionIsNotSupported = 6,
    ProxyError = 7,
    SystemError = 8,
    UserSwitch = 9,
    FireWallError = 10,
    VpnAuthorizationError = 11,
    VirtualNetworkError = 12,
    ProxyAuthError = 13,
    UnsupportedNetworkError = 14,
    UserDnsError = 15,
    FeatureNotFound = 16,
    UnsupportedSettingsError = 17,
    NeedRecreateConnectionError = 18,
    AgreementsIsNotAcceptedError = 19,
};

// Auto isn't last: AmneziaWG follows with 4, so a test such as `protocol < Auto` misses a real
// protocol.
enum class VpnProtocol : std::uint32_t {
    OpenVpn = 0,
    Hydra = 1,
    Wireguard = 2,
    Auto = 3,  // the client chooses
    AmneziaWG = 4,
};

namespace detail {

// Uses the enumerator's value as index into a table whose size N is deduced from the argument. The
// range is tested first, so a number without an enumerator can't read past the end. For the 20
// reason names, 5 gives "ServiceError", 4 finds an empty string and 25 fails the range test; the
// last two both give "Unknown".
template <class E, std::size_t N>
constexpr std::string_view NameIn(const std::string_view (&names)[N], E value) {
    const auto index = static_cast<std::size_t>(value);
    return index < N && !names[index].empty() ? names[index] : "Unknown";
}

}  // namespace detail

// The result outlives the call although the table is local, because its views point to string
// literals. The order of the names has to follow the enumerators.
constexpr std::string_view GetName(ConnectionState state) {
    constexpr std::string_view kNames[] = {"Connecting", "Reconnecting", "Connected", "Disconnected",
                                           "TrafficLeakPrevention"};
    return detail::NameIn(kNames, state);
}
constexpr std::string_view GetName(ConnectionStateReason reason) {
    constexpr std::string_view kNames[] = {"ClientRequest",
                                           "",
                                           "NetworkError",
                                           "EndOfLife",
                                           "",
                                           "ServiceError",
                                           "RegionIsNotSupported",
                                           "ProxyError",
                                           "SystemError",
                                           "UserSwitch",
                                           "FireWallError",
                                           "VpnAuthorizationError",
                                           "VirtualNetworkError",
                                           "ProxyAuthError",
                                           "UnsupportedNetworkError",
                                           "UserDnsError",
                                           "FeatureNotFound",
                                           "UnsupportedSettingsError",
                                           "NeedRecreateConnectionError",
                                           "AgreementsIsNotAcceptedError"};
    return detail::NameIn(kNames, reason);
}
constexpr std::string_view GetName(VpnProtocol protocol) {
    constexpr std::string_view kNames[] = {"OpenVpn", "Hydra", "Wireguard", "Auto", "AmneziaWG"};
    return detail::NameIn(kNames, protocol);
}

}  // namespace vesp

namespace vpn_client_facade {

// 0 is a real provider, so a value-initialized VpnProvider can't stand for "not chosen";
// KnownProblemsParams uses an optional for that.
enum class VpnProvider : std::uint32_t { Pango = 0, RuvuVpn = 1, SdWanRu = 2, SdWanGlobal = 3 };

constexpr std::string_view GetName(VpnProvider provider) {
    constexpr std::string_view kNames[] = {"Pango", "RuvuVpn", "SdWanRu", "SdWanGlobal"};
    return vesp::detail::NameIn(kNames, provider);
}

// --- The tunnel ---------------------------------------------------------------------------------------

struct SplitTunnelingSettings {
    std::uint32_t mode = 0;
    tuva::vector_t<tuva::string16_t> applications;

    bool operator==(const SplitTunnelingSettings&) const = default;
};

// Settings of a new connection. Only the client knows what the numbered fields mean.
struct ConnectionSettings {
    tuva::string8_t outLocationRegion;  // empty: the optimal location
    tuva::string8_t outLocationId;
    tuva::string8_t profile;
    std::uint32_t reserved = 0;
    std::uint32_t connectReason = 0;
    std::uint32_t tuning1 = 2;
    std::uint32_t tuning2 = 10'000;
    std::uint32_t tuning3 = 60'000;
    tuva::string8_t locale;
    tuva::string8_t localeVariant;
    bool flag1 = true;
    bool trafficLeakPrevention = false;
    bool flag2 = false;
    std::uint32_t tuning4 = 0;
    std::uint32_t tuning5 = 100;
    std::uint32_t tuning6 = 100;
    std::uint32_t tuning7 = 20;
    std::uint32_t tuning8 = 20;
    bool hasProxyLocation = false;
    tuva::string8_t proxyLocationRegion;
    tuva::string8_t proxyLocationId;
    tuva::string8_t userDnsUrl;
    tuva::vector_t<tuva::string8_t> protectionFeatures;
    std::uint32_t further1 = 0;
    std::uint32_t further2 = 0;
    std::uint32_t further3 = 0;
    std::uint32_t overrideMtu = 0;  // 0: the client's default
    // An absent value isn't equal to a present one with mode 0 and no applications, so replacing
    // one by the other makes the settings compare as different.
    std::optional<SplitTunnelingSettings> splitTunneling;
    vesp::VpnProtocol vpnProtocol = vesp::VpnProtocol::Auto;

    bool operator==(const ConnectionSettings&) const = default;
};

// Settings that an existing connection can adopt before it connects again.
struct ConnectionSettingsUpdate {
    // None of these fields is optional, so an empty string can't be told from one that was left
    // unset. Fill in the values that are to stay the same, too.
    tuva::string8_t outLocationRegion;
    tuva::string8_t outLocationId;
    std::uint32_t reserved = 0;
    tuva::string8_t proxyLocationRegion;
    tuva::string8_t proxyLocationId;
    tuva::string8_t userDnsUrl;
};

// The initial values read like a real state: 0 is Connecting with the reason ClientRequest. Use a
// new object only after GetConnectionInfo has succeeded.
struct ConnectionInfo {
    vesp::ConnectionState state{};
    vesp::ConnectionStateReason stateReason{};
    tuva::string8_t locationRegion;
    tuva::string8_t locationCity;
    std::optional<tuva::string8_t> proxyLocationRegion;
    std::optional<tuva::string8_t> proxyLocationCity;
};

// Selects known problems. Absent values match everything.
struct KnownProblemsParams {
    std::optional<tuva::string8_t> text1;
    std::optional<tuva::string8_t> text2;
    std::optional<tuva::string8_t> text3;
    vesp::VpnProtocol protocol = vesp::VpnProtocol::Auto;
    std::uint32_t reserved = 0;
    std::optional<VpnProvider> vpnProvider;

    bool operator==(const KnownProblemsParams&) const = default;
};

// The client uses more causes than those named here.
enum class ReconnectionCause : std::uint32_t { Unspecified = 0, InfraRequestError = 2 };

struct ReconnectionAttempt {
    // Two reconnections with three and two attempts give 1, 2, 3, 1, 2, so the number alone
    // doesn't identify an attempt. 0 is the value before it is filled in.
    std::uint64_t number = 0;  // starts at 1 in each reconnection
    ReconnectionCause cause = ReconnectionCause::Unspecified;
    KnownProblemsParams problems;  // for RequestProblems
};

// --- Servers ------------------------------------------------------------------------------------------

struct InfraLocationRecord {
    tuva::string8_t id;
    tuva::string8_t city;
    std::uint32_t type = 0;  // 1: ultra-reliable
    tuva::vector_t<tuva::string8_t> profiles;
    bool infraFlag = false;
};
struct RegionRecord {
    tuva::string8_t code;  // country code
    tuva::vector_t<InfraLocationRecord> locations;
};
using Regions = tuva::vector_t<RegionRecord>;

struct ProfileRegions {
    tuva::string8_t profile;
    Regions regions;
};

struct ProfileRecord {
    tuva::string8_t name;
    tuva::string8_t reserved;
};
using Profiles = tuva::vector_t<ProfileRecord>;

using Features = tuva::vector_t<tuva::string8_t>;

// In 0 to 3, an even value is limited to the user's region and the odd one after it applies to all
// users. As 0 is a real problem, the answer to RequestProblems is an optional: test whether it has
// a value, not whether the number is zero.
enum class InfraProblem : std::uint32_t {
    VpnNodeLocationUnavailableFromUserRegion = 0,
    VpnNodeLocationUnavailableForAllUsers = 1,
    VpnUnavailableFromUserRegion = 2,
    VpnUnavailableForAllUsers = 3,
    VpnProviderDisabled = 4,
};

constexpr std::string_view GetName(InfraProblem problem) {
    constexpr std::string_view kNames[] = {
        "VpnNodeLocationUnavailableFromUserRegion", "VpnNodeLocationUnavailableForAllUsers",
        "VpnUnavailableFromUserRegion", "VpnUnavailableForAllUsers", "VpnProviderDisabled"};
    return vesp::detail::NameIn(kNames, problem);
}

struct ProviderSettingsParams {
    tuva::string8_t locale;
    tuva::string8_t localeVariant;

    bool operator==(const ProviderSettingsParams&) const = default;
};
struct ProviderSettings {
    VpnProvider provider{};
    std::uint32_t reserved = 0;
    bool flag = false;
    bool salesDisabled = false;
};
using ProviderSettingsList = tuva::vector_t<ProviderSettings>;

}  // namespace vpn_client_facade

namespace tuva {

// Receives one answer: the client calls exactly one of the two methods, once, unless the request is canceled.
template <class Answer, InterfaceId Id>
struct IVpnResultSink : IObject {
    // Each answer type needs its own ID. If two aliases shared one, a query could return a sink
    // for a different Answer, and OnResult would read the wrong type.
    static constexpr InterfaceId kIid = Id;
    // Runs on a thread of the client, so guard what it shares with the requesting thread. Copy
    // what is needed later, since the reference isn't promised to outlive the call.
    virtual result_t OnResult(const Answer& answer) = 0;
    virtual result_t OnError(result_t error) = 0;
};
using IRegionsResultSink = IVpnResultSink<vpn_client_facade::ProfileRegions, InterfaceId{0xB3EE1ED0}>;
using IProfilesResultSink = IVpnResultSink<vpn_client_facade::Profiles, InterfaceId{0x95FFC0A8}>;
using IFeaturesResultSink = IVpnResultSink<vpn_client_facade::Features, InterfaceId{0xE0CFFB60}>;
using IKnownProblemsResultSink =
    IVpnResultSink<std::optional<vpn_client_facade::InfraProblem>, InterfaceId{0x514FCB6E}>;
using IProviderSettingsResultSink =
    IVpnResultSink<vpn_client_facade::ProviderSettingsList, InterfaceId{0xC49DAEEA}>;

struct IVpnServiceRequest : IObject {
    // After 0, neither OnResult nor OnError will run, so the caller itself must finish what waits
    // for them. After 1, the caller must deal with an answer it no longer wants.
    virtual result_t Cancel() = 0;  // 0: no answer will arrive; 1: already answered
};

// Handlers run on the client's threads, and the connection may have moved on by then: while
// OnStateChanged reports Connecting, GetConnectionInfo can already return Connected. Use the
// arguments to follow the sequence, and GetConnectionInfo for the present state.
struct IVpnServiceConnectionEvents : IObject {
    static constexpr InterfaceId kIid{0xE6022339};
    // `text` is the service's end-of-life notice, usually empty.
    virtual result_t OnStateChanged(vesp::ConnectionState state, vesp::ConnectionStateReason reason,
                                    const string8_t& text) = 0;
    virtual result_t OnReconnectionAttempt(const vpn_client_facade::ReconnectionAttempt& attempt) = 0;
    // Event 0: the user's DNS server fails.
    virtual result_t OnConnectionEvent(std::uint32_t event) = 0;
};

// GetConnectionInfo returns a new state before its event is sent. Releasing the last reference ends the
// tunnel without an event, and doesn't wait for one that is being delivered.
struct IVpnServiceConnection : IObject {
    // The order is CreateConnection, PrepareToConnect, Connect, with PrepareToConnect again before
    // a later Connect on the same object. State changes arrive separately through OnStateChanged.
    virtual result_t Connect() = 0;
    virtual result_t GetConnectionInfo(vpn_client_facade::ConnectionInfo& info) = 0;
    virtual result_t Disconnect(vesp::ConnectionStateReason reason) = 0;
    virtual result_t BlockInternetTraffic() = 0;
    // Reaches only the fields of ConnectionSettingsUpdate. Others, such as vpnProtocol or
    // overrideMtu, are passed to CreateConnection, so changing them takes a new connection.
    virtual result_t ApplySettingsUpdate(const vpn_client_facade::ConnectionSettingsUpdate& update) = 0;
    virtual result_t PrepareToConnect() = 0;  // call it before each Connect
};
// Also implemented by the connection.
struct IVpnServiceSplitTunneling : IObject {
    static constexpr InterfaceId kIid{0xA4A14F87};
    virtual result_t SetSplitTunnelingSettings(const vpn_client_facade::SplitTunnelingSettings& settings) = 0;
};

// Each Request method reports in two stages: its result tells whether the request was started, and
// the answer comes through the sink. The sink runs on another thread and can be called before the
// method has returned, so it must not rely on `request` being stored already. Keep the request if
// it may have to be canceled.
struct IVpnServiceClient : IObject {
    static constexpr InterfaceId kIid{0x2D1FDECD};
    using Request = InterfacePtr<IVpnServiceRequest>;

    virtual result_t RequestProfileRegions(const string8_t& profile, IRegionsResultSink* sink,
                                           Request& request) = 0;
    virtual result_t RequestAvailableProfiles(IProfilesResultSink* sink, Request& request) = 0;
    virtual result_t RequestFeatures(IFeaturesResultSink* sink, Request& request) = 0;
    virtual result_t RequestProblems(const vpn_client_facade::KnownProblemsParams& params,
                                     IKnownProblemsResultSink* sink, Request& request) = 0;
    virtual result_t RequestProviderSettings(const vpn_client_facade::ProviderSettingsParams& params,
                                             IProviderSettingsResultSink* sink, Request& request) = 0;
    virtual result_t CreateConnection(const vpn_client_facade::ConnectionSettings& settings,
                                      IVpnServiceConnectionEvents* events,
                                      InterfacePtr<IVpnServiceConnection>& connection) = 0;
    virtual result_t PrepareProtocol(vesp::VpnProtocol protocol) = 0;
    virtual result_t SetPreferredVpnProvider(vpn_client_facade::VpnProvider provider) = 0;
};

}  // namespace tuva
