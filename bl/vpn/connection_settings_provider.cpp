// Converts a connection request to settings for the VPN client. Only the location and the locale are
// required; settings that can't be read keep their defaults.
//
// Runs under the connection's lock, so components that are called here must not need a lock that they hold
// while calling the connection.
#include <algorithm>

#include "bl/core/autotest.h"
#include "bl/core/logic.h"
#include "bl/vpn/kill_switch.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/protection_features.h"
#include "bl/vpn/tunnel_settings.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/protection_states.h"
#include "client_locale.h"
#include "tuva/host/environment.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using ClientSettings = vpn_client_facade::ConnectionSettings;

// Maps scenarios to the client's own numbers.
std::uint32_t ConnectReasonOf(ConnectionScenario scenario) {
    using enum ConnectionScenario;
    // A table is needed because the client's numbers don't follow the order of the scenarios:
    // BankScenario is 3, PaymentSystemScenario 7 and SocialNetworkScenario 4. Two scenarios are
    // written by their numbers, 11 and 12.
    constexpr struct Row {
        ConnectionScenario scenario;
        std::uint32_t reason;
    } kReasons[] = {
        {InitiateVpnConnectionAtStartup, 1},
        {AutostartOnInsecureWiFiNetwork, 12},
        {AutostartOnUserDefinedWiFiNetwork, 13},
        {UserDecisionOnWiFiNetworkWithPopularSsid, 14},
        {UserDecisionOnWiFiNetworkWithWeakEncryption, 15},
        {UserDecisionOnWiFiNetworkWithAvailableWps, 16},
        {UserDecisionOnWiFiNetworkWithoutPassword, 17},
        {UserDecisionOnPublicWiFiNetwork, 18},
        {ConnectionScenario{11}, 6},
        {ConnectionScenario{12}, 11},
        {BankScenario, 3},
        {PaymentSystemScenario, 7},
        {SocialNetworkScenario, 4},
        {OnlineShopScenario, 8},
        {UserDefinedWebScenario, 9},
        {StartFromOtherProduct, 10},
    };
    // A scenario without a row, such as ExplicitClientRequest, gives 0. No row uses 0, so it can't
    // be confused with a listed reason.
    const auto row = std::ranges::find(kReasons, scenario, &Row::scenario);
    return row == std::end(kReasons) ? 0 : row->reason;
}

// Returns false if the partner suite provides the protection itself.
template <class State, tuva::InterfaceId Id>
bool IsEnabled(IProtectionStateProvider<State, Id>& provider) {
    // A failed read counts as disabled: both a successful call and the state Enabled are needed
    // for true.
    State state = State::Disabled;
    return Succeeded(provider.GetState(state)) && state == State::Enabled;
}

class VpnConnectionSettingsProvider final
    : public Logic<
          VpnConnectionSettingsProvider,
          Requires<IProtectionFeaturesProvider, IInfraLocationsConverter, IVpnProtocolSettingsProvider,
                   IVpnDnsServerSettingsProvider, IVpnMtuSettingsProvider, IVpnTrafficLeakPreventionSettings,
                   ISplitTunnelingSettingsProvider, IAntiTrackingStateProvider, IAntiBannerStateProvider>,
          Uses<tuva::IEnvironment>, Publishes<IVpnConnectionSettingsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0xE8E53DA8};
    static constexpr char kName[] = "VpnConnectionSettingsProvider";
    using Logic::Logic;

    // Fills `settings` in place and relies on the defaults it arrives with, so callers should pass
    // a fresh object: features are appended to the list, and one tuning value is multiplied. If a
    // required step fails, the fields filled before it keep their new values, so the object
    // shouldn't be used after a failure.
    result_t GetSettings(const ConnectionSettings& request, ClientSettings& settings) override {
        return Guarded([&] {
            FillLocations(request, settings);
            FillProtectionFeatures(request.connectCondition, settings);
            FillLocale(settings);
            FillTunnel(settings);
            settings.connectReason = ConnectReasonOf(request.scenario);
            // Scales the value that is already there, for instance from 5 to 10. It isn't assigned
            // anywhere else here, so the result depends on the caller's default.
            if (ShouldSkipRemoteConnectionCheck(Find<tuva::IEnvironment>())) settings.tuning3 *= 2;
        });
    }

private:
    void FillLocations(const ConnectionSettings& request, ClientSettings& settings) {
        InfraLocations locations;
        // Without a location there is nothing to connect to, so a failed conversion ends the whole
        // request.
        tuva::Check(Get<IInfraLocationsConverter>().GetInfraLocations(request, locations));
        settings.outLocationRegion = locations.outLocation.region;
        settings.outLocationId = locations.outLocation.location;
        settings.profile = locations.profile;
        // The flag and both proxy fields are set together or not at all. Without a proxy location
        // they keep the defaults.
        if (!locations.proxyLocation) return;
        settings.hasProxyLocation = true;
        settings.proxyLocationRegion = locations.proxyLocation->region;
        settings.proxyLocationId = locations.proxyLocation->location;
    }

    // A feature is added if its own protection is enabled and, under IgnoreUnavailableFeatures
    // only, if it is also offered. Say both protections are enabled but only AntiTracking is
    // offered: IgnoreUnavailableFeatures sends just AntiTracking, while the default condition
    // sends both.
    void FillProtectionFeatures(ConnectCondition condition, ClientSettings& settings) {
        ProtectionFeatures offered;
        // The result may be ignored because the list matters only under IgnoreUnavailableFeatures.
        // If it stays empty there, no feature is added.
        std::ignore = Get<IProtectionFeaturesProvider>().GetFeatures(offered);
        const auto add = [&](ProtectionFeature feature) {
            if (condition != ConnectCondition::IgnoreUnavailableFeatures ||
                std::ranges::count(offered, feature))
                settings.protectionFeatures.emplace_back(GetClientName(feature));
        };
        if (IsEnabled(Get<IAntiTrackingStateProvider>())) add(ProtectionFeature::AntiTracking);
        if (IsEnabled(Get<IAntiBannerStateProvider>())) add(ProtectionFeature::AntiBanner);
    }

    void FillLocale(ClientSettings& settings) {
        // Throws when the locale can't be read, which fails the request, unlike the optional
        // settings in FillTunnel.
        const ClientLocale client = GetClientLocale(*context().locator);
        settings.locale = client.locale;
        settings.localeVariant = client.variant;
    }

    // The protocol, DNS server and MTU are written by their providers directly into `settings`. A
    // failure is traced and then dropped, so one unreadable setting doesn't prevent the connection
    // or the reading of the next one.
    void FillTunnel(ClientSettings& settings) {
        std::ignore =
            TraceFailure(tracer(), Get<IVpnProtocolSettingsProvider>().GetProtocol(settings.vpnProtocol),
                         "Get<vesp::IVpnProtocolSettingsProvider>()->GetProtocol(settings.vpnProtocol)");
        std::ignore =
            TraceFailure(tracer(), Get<IVpnDnsServerSettingsProvider>().GetDnsServer(settings.userDnsUrl),
                         "Get<vesp::IVpnDnsServerSettingsProvider>()->GetDnsServer(settings.userDnsUrl)");
        std::ignore = TraceFailure(tracer(), Get<IVpnMtuSettingsProvider>().GetSize(settings.overrideMtu),
                                   "Get<vesp::IVpnMtuSettingsProvider>()->GetSize(settings.overrideMtu)");
        // Compares with sOk instead of using Succeeded, so a failure and any other success code
        // both mean off.
        settings.trafficLeakPrevention = Get<IVpnTrafficLeakPreventionSettings>().IsEnabled() == tuva::sOk;
        // Read into a local first, so that whatever a call without sOk leaves in `split` never
        // reaches the client's settings.
        if (vpn_client_facade::SplitTunnelingSettings split;
            Get<ISplitTunnelingSettingsProvider>().GetSettings(split) == tuva::sOk)
            settings.splitTunneling = std::move(split);
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnConnectionSettingsProvider =
    LogicRegistryRecord::Of<VpnConnectionSettingsProvider>();

}  // namespace bl::vpn
