// Requests to connect and disconnect the VPN, and information about its connection.
#pragma once

#include "tuva/host/vpn_service.h"

namespace vesp {

// Reason for connecting or disconnecting the VPN.
enum class ConnectionScenario : std::uint32_t {
    Unknown = 0,
    ExplicitClientRequest = 1,
    ClientRequest = 2,
    InitiateVpnConnectionAtStartup = 3,
    AutostartOnInsecureWiFiNetwork = 4,
    AutostartOnUserDefinedWiFiNetwork = 5,
    UserDecisionOnWiFiNetworkWithPopularSsid = 6,
    UserDecisionOnWiFiNetworkWithWeakEncryption = 7,
    UserDecisionOnWiFiNetworkWithAvailableWps = 8,
    UserDecisionOnWiFiNetworkWithoutPassword = 9,
    UserDecisionOnPublicWiFiNetwork = 10,
    // 11, 12, and 22 are also valid but have no names.
    BankScenario = 13,
    PaymentSystemScenario = 14,
    SocialNetworkScenario = 15,
    OnlineShopScenario = 16,
    UserDefinedWebScenario = 17,
    StartFromOtherProduct = 19,
    PowerOff = 20,
    PowerOn = 21,
    InfraKnownProblem = 23,
};

enum class ConnectCondition : std::uint32_t { Default = 0, IgnoreUnavailableFeatures = 1 };

// Whether a request replaces an existing tunnel.
enum class ReconnectCondition : std::uint32_t {
    None = 0,
    Force = 1,
    LocationDiffer = 2,  // only if the location or proxy location differs
};

enum class ProtectionFeature : std::uint32_t { AntiBanner = 0, AntiTracking = 1 };

struct ConnectionSettings {
    tuva::string8_t location;  // empty: the optimal location
    std::optional<tuva::string8_t> proxyLocation;
    std::optional<tuva::string8_t> profile;
    ConnectionScenario scenario = ConnectionScenario::ClientRequest;
    ConnectCondition connectCondition = ConnectCondition::Default;
    ReconnectCondition reconnectCondition = ReconnectCondition::None;
};

class ConnectionSettingsBuilder {
public:
    using Text = std::optional<tuva::string8_t>;

    ConnectionSettingsBuilder& SetScenario(ConnectionScenario scenario) {
        return settings_.scenario = scenario, *this;
    }
    ConnectionSettingsBuilder& UseLocation(std::string_view location) {
        return settings_.location = location, *this;
    }
    ConnectionSettingsBuilder& UseProxyLocation(Text location) {
        return settings_.proxyLocation = std::move(location), *this;
    }
    ConnectionSettingsBuilder& UseProfile(Text profile) {
        return settings_.profile = std::move(profile), *this;
    }
    ConnectionSettingsBuilder& ForbidReconnect() {
        return settings_.reconnectCondition = ReconnectCondition::None, *this;
    }
    ConnectionSettingsBuilder& InitiateAtStartup() {
        return SetScenario(ConnectionScenario::InitiateVpnConnectionAtStartup);
    }
    ConnectionSettings Build() const { return settings_; }

private:
    ConnectionSettings settings_;
};

struct DisconnectSettings {
    ConnectionScenario actionReason = ConnectionScenario::Unknown;
    std::optional<ConnectionStateReason> extendedReason;
    // If the connection uses traffic leak prevention, block all traffic instead of disconnecting.
    bool holdTrafficLeakPrevention = false;
};

struct ConnectionInfo {
    ConnectionState state = ConnectionState::Disconnected;
    ConnectionStateReason stateReason = ConnectionStateReason::ClientRequest;
    // From the last request that was sent to the facade, with the actual locations once connected. A
    // connection that blocks traffic keeps the settings that it can't change.
    VpnProtocol protocol = VpnProtocol::Auto;
    ConnectionScenario scenario = ConnectionScenario::Unknown;  // or from a later disconnection
    tuva::string8_t location;
    std::optional<tuva::string8_t> proxyLocation;
    std::optional<tuva::string8_t> profile;
    std::optional<tuva::string8_t> userDnsServer;  // stays if a later request has none
    bool isOptimalLocation = false;
    bool isOptimalProxyLocation = false;
    bool trafficLeakPrevention = false;
    bool splitTunneling = false;
    bool connectionCreated = false;  // stays true until Disconnected
    bool stateWasConnected = false;  // since that request
    tuva::vector_t<ProtectionFeature> protectionFeatures;
};

}  // namespace vesp
