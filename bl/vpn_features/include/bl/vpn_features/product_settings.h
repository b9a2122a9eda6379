// The user's settings. The host's service manager stores them under `ProductSettingsClsid`.
#pragma once

#include "ostrel/string.h"
#include "tuva/structure.h"

namespace vesp {

// Identifies the settings in the service manager: UpdateProductSettings passes it to
// ModifyServiceSettings. Settings stored under this value would not be found under another one.
inline constexpr tuva::ClassId ProductSettingsClsid{0x45671882};
inline constexpr tuva::ClassId kVpnSettingsUpgraderClass{0xEA393E2A};

// The numbers reach the stored settings through VpnAutoConnectRule, so existing ones must keep
// their meaning. A new action takes the next free number, 4.
enum class VpnAutoConnectAction : std::uint32_t { NotifyOnly = 0, Connect = 1, Ask = 2, Nothing = 3 };
enum class SplitTunnelingMode : std::uint32_t { OnlyIncluded = 0, AllButExcluded = 1 };
enum class ProtocolChoice : std::uint32_t { Auto = 0, OpenVpn = 1, Hydra = 2, WireGuard = 3, AmneziaWG = 4 };

// One shape for three uses: the connection at application launch, the rule of each known Wi-Fi
// network, and the rule for new networks. A default rule is disabled, and would only notify if it
// were enabled.
struct VpnAutoConnectRule {
    tuva::string8_t location;  // empty for the optimal location; ignored in stored rules
    bool enabled = false;
    bool notify = true;
    VpnAutoConnectAction action = VpnAutoConnectAction::NotifyOnly;
    // The record ID is computed from the string, so changing the string changes the ID even if the
    // fields stay the same.
    TUVA_RECORD(VpnAutoConnectRule, ost::HashName("VpnAutoConnectRule"), location, enabled, notify, action)
};

struct KnownWiFiNetwork {
    tuva::string16_t ssid;
    std::uint64_t lastConnectionTime = 0;  // ticks of tuva::DateTime
    VpnAutoConnectRule action;
    TUVA_RECORD(KnownWiFiNetwork, ost::HashName("KnownWiFiNetwork"), ssid, lastConnectionTime, action)
};

// A known network carries its own rule in `action`, while all reasons in `auxNetworks` share the
// single `newNetworkRule`. If `auxNetworks` is empty, there is no reason for which that rule
// applies.
struct DozadIdorederizSettings {
    bool enabled = false;
    tuva::vector_t<KnownWiFiNetwork> knownNetworks;
    VpnAutoConnectRule newNetworkRule;
    tuva::vector_t<std::uint32_t> auxNetworks;  // reasons (InsecureReason) for which `newNetworkRule` applies
    TUVA_RECORD(DozadIdorederizSettings, ost::HashName("DozadIdorederizSettings"), enabled, knownNetworks,
                newNetworkRule, auxNetworks)
};

struct LocationSettings {
    tuva::string8_t location;
    // Optional, so that a missing value can be told from an empty string.
    std::optional<tuva::string8_t> proxyLocation;
    std::optional<tuva::string8_t> profile;
    std::optional<tuva::string8_t> reserved;
    TUVA_RECORD(LocationSettings, ost::HashName("LocationSettings"), location, proxyLocation, profile,
                reserved)
};

struct SplitTunnelingApp {
    tuva::string16_t application;
    bool enabled = false;
    bool reserved = false;
    TUVA_RECORD(SplitTunnelingApp, ost::HashName("SplitTunnelingApp"), application, enabled, reserved)
};

// The initializers matter beyond the first start: GetSettings leaves its argument unchanged when
// it fails, so a logic that passes a fresh object and continues after the failure works with
// exactly these values.
struct ProductSettings {
    bool autoRun = true;
    bool auxFlag = true;
    VpnAutoConnectRule appLaunchConnection;
    DozadIdorederizSettings dozadIdorederiz;
    LocationSettings location;
    tuva::vector_t<LocationSettings> auxLocations;
    bool killSwitchEnabled = false;
    SplitTunnelingMode splitTunnelingMode = SplitTunnelingMode::AllButExcluded;
    // Each mode has its own list, so changing the mode doesn't lose the applications chosen for
    // the other one.
    tuva::vector_t<SplitTunnelingApp> splitTunnelingIncludedApps;
    tuva::vector_t<SplitTunnelingApp> splitTunnelingExcludedApps;
    bool splitTunnelingEnabled = false;
    tuva::string8_t userDnsServer;
    bool userDnsServerEnabled = false;
    // These are listed in TUVA_RECORD like the other fields, so removing one or changing its value
    // changes the contents of the record.
    std::uint32_t reserved14 = 14;
    std::uint32_t reserved7 = 7;
    std::uint32_t reserved3 = 3;
    ProtocolChoice protocol = ProtocolChoice::Auto;
    bool antiTrackingEnabled = false;
    bool antiBannerEnabled = false;
    TUVA_RECORD(ProductSettings, 0xBB10133A, autoRun, auxFlag, appLaunchConnection, dozadIdorederiz, location,
                auxLocations, killSwitchEnabled, splitTunnelingMode, splitTunnelingIncludedApps,
                splitTunnelingExcludedApps, splitTunnelingEnabled, userDnsServer, userDnsServerEnabled,
                reserved14, reserved7, reserved3, protocol, antiTrackingEnabled, antiBannerEnabled)
};

// Reads the stored settings or the defaults. Failures are traced, and leave `settings` unchanged.
tuva::result_t GetSettings(tuva::IServiceLocator& locator, ProductSettings& settings);

// The service manager uses these interfaces of the logic with the class ID ProductSettingsClsid. Both return
// 0x80000046 for null settings.
struct IComponentSettingsInit : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF0176A00};
    virtual tuva::result_t InitSettings(const ProductSettings* settings) = 0;
};
struct IComponentSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0D3912AB};
    virtual tuva::result_t SetSettings(const ProductSettings* settings) = 0;
    virtual tuva::result_t GetSettings(ProductSettings& settings) = 0;
};

}  // namespace vesp
