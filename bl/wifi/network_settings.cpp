// Needs no lock: settings are changed in transactions, and read as copies.
#include "network_settings.h"

#include "bl/core/logic.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/optimal_location.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/wifi/printable_name.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

InsecureReason ReasonOf(WlanSecurityFlaw flaw) {
    switch (flaw) {
        case WlanSecurityFlaw::PublicNetwork:
            return InsecureReason::PublicNetwork;
        case WlanSecurityFlaw::WeakEncryption:
            return InsecureReason::WeakEncryption;
        case WlanSecurityFlaw::PopularSSID:
            return InsecureReason::PopularSSID;
        case WlanSecurityFlaw::WPSAvailable:
            return InsecureReason::WPSAvailable;
        default:  // a weak password counts as no password
            return InsecureReason::NoPassword;
    }
}

// Returns the reason to show if the user always wants to be asked in this network.
InsecureReason FirstReason(const WirelessNetworkInfo& network) {
    const auto& flaws = network.reputation.flaws;
    // The flaws are in ascending order, so the lowest code wins: PublicNetwork (20) is shown
    // before PopularSSID (40).
    return flaws.empty() ? InsecureReason::PublicNetwork : ReasonOf(flaws.front());
}

// Returns the action for an insecure network for which the user hasn't decided.
NetworkAction DefaultAction(const DozadIdorederizSettings& settings, const NetworkReputation& reputation) {
    NetworkAction action{settings.newNetworkRule};
    // If the rule for new networks is to do nothing, the flaws don't matter.
    if (!action.IsProvided()) return action;
    // The first flaw whose reason is listed in auxNetworks keeps the rule's action. With the flaws
    // PublicNetwork and WeakEncryption, and only WeakEncryption listed, the first is skipped and
    // the reason becomes WeakEncryption.
    for (const WlanSecurityFlaw flaw : reputation.flaws) {
        const InsecureReason reason = ReasonOf(flaw);
        if (std::ranges::count(settings.auxNetworks, static_cast<std::uint32_t>(reason)) == 0) continue;
        action.reason = reason;
        return action;
    }
    // No listed reason applies. A network with other flaws is left alone, while one without known
    // flaws still gets a notification.
    action.rule.action =
        reputation.flaws.empty() ? VpnAutoConnectAction::NotifyOnly : VpnAutoConnectAction::Nothing;
    return action;
}

// Chooses the action for a network from the settings, and records networks and decisions there. A
// network should be added before its action is requested, because FindAction expects to find it.
// The methods that write go through Update, and those that change an existing entry also through
// UpdateKnown.
class WiFiNetworkSettingsManager final
    : public Logic<WiFiNetworkSettingsManager, Requires<IDashboardLocationSettingsManager>,
                   Serves<IWiFiNetworkActionProvider, IWiFiNetworkSettingsManager>> {
public:
    static constexpr tuva::ClassId kClassId{0xC3C7AD7B};
    static constexpr char kName[] = "vpn.wifi_protection.settings_manager";
    using Logic::Logic;

    result_t GetInsecureNetworkAction(const WirelessNetworkInfo& network, NetworkAction& action) override {
        return Guarded([&] {
            ProductSettings settings;
            if (const result_t result = ReadProductSettings(*this, settings); Failed(result)) return result;
            if (!settings.dozadIdorederiz.enabled) {
                // Replaces only the action, which is enough for IsProvided to return false.
                action.rule.action = VpnAutoConnectAction::Nothing;
                return tuva::sOk;
            }
            // The action is completed in a local variable, so an exception from the location
            // lookup leaves the caller's `action` unchanged.
            NetworkAction found = FindAction(settings, network);
            if (found.IsProvided()) UseDashboardLocation(found);
            action = std::move(found);
            return tuva::sOk;
        });
    }

    result_t AddNetwork(const WirelessNetworkInfo& network) override {
        return Update([&](ProductSettings& settings) {
            // The search is part of the transaction, so it sees the list to which the entry is
            // added. A known network keeps its rule and its time.
            if (FindKnownNetwork(settings, network.ssid)) return;
            settings.dozadIdorederiz.knownNetworks.push_back(
                {.ssid = network.ssid, .lastConnectionTime = tuva::DateTime::Now().ticks()});
            TUVA_TRACE(tracer(), 700)
                << "WiFi network " << PrintableName(network.ssid) << " added to settings";
        });
    }

    result_t UpdateNetwork(std::u16string_view ssid, const VpnAutoConnectRule& action) override {
        // Replaces the whole rule, including its location, and not just the action.
        return UpdateKnown(ssid, "the user decision",
                           [&](KnownWiFiNetwork& known) { known.action = action; });
    }

    result_t UpdateConnectionTime(const WirelessNetworkInfo& network, tuva::DateTime time) override {
        return UpdateKnown(network.ssid, "new connection dateTime",
                           [&](KnownWiFiNetwork& known) { known.lastConnectionTime = time.ticks(); });
    }

private:
    NetworkAction FindAction(const ProductSettings& settings, const WirelessNetworkInfo& network) {
        const KnownWiFiNetwork* const known = FindKnownNetwork(settings, network.ssid);
        // NotifyOnly in a known network means that the user hasn't decided yet, so the rating
        // decides below. An unknown network is traced and treated the same way.
        if (tuva::Expect(tracer(), known != nullptr, "iter != knownNetworks.end()") &&
            known->action.action != VpnAutoConnectAction::NotifyOnly) {
            // The user's decision comes before the rating, so it applies to secure networks too. A
            // Connect action gets no reason here, by which the controller recognizes a network
            // that the user has set up.
            NetworkAction action{known->action};
            if (action.rule.action == VpnAutoConnectAction::Ask) action.reason = FirstReason(network);
            return action;
        }
        // Only Secure ends here. A network whose securing type is still Unknown goes on to the
        // default action.
        if (IsSecureNetwork(network)) return {{.action = VpnAutoConnectAction::Nothing}};

        NetworkAction action = DefaultAction(settings.dozadIdorederiz, network.reputation);
        TUVA_TRACE(tracer(), 700) << "GetInsecureNetworkAction: actionProvided: "
                                  << static_cast<std::uint32_t>(action.rule.action);
        return action;
    }

    void UseDashboardLocation(NetworkAction& action) {
        LocationSettings chosen;
        tuva::Check(Get<IDashboardLocationSettingsManager>().GetLocationSettings(chosen));
        // Must stay above the moves, which empty `chosen`.
        TUVA_TRACE(tracer(), 800) << "Dashboard location is " << GetLocationName(chosen.location)
                                  << " proxy location is " << chosen.proxyLocation.value_or("<None>");
        // The dashboard's location replaces any location stored in the rule.
        action.rule.location = std::move(chosen.location);
        action.proxyLocation = std::move(chosen.proxyLocation);
        action.profile = std::move(chosen.profile);
    }

    // Guarded turns an exception from `change` or from the transaction into the returned result.
    result_t Update(const auto& change) {
        return Guarded([&] { return UpdateProductSettings(*context().locator, change); });
    }

    result_t UpdateKnown(std::u16string_view ssid, const char* cause, const auto& change) {
        return Update([&](ProductSettings& settings) {
            // Points into the list of the settings being changed, so `change` must not add or
            // remove networks.
            KnownWiFiNetwork* const known = FindKnownNetwork(settings, ssid);
            // Leaves the settings as they are. The caller isn't told that the network was unknown.
            if (!known) return;
            change(*known);
            TUVA_TRACE(tracer(), 700)
                << "Settings for [" << PrintableName(ssid) << "] are modified according to " << cause;
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kWiFiNetworkSettingsManager =
    LogicRegistryRecord::Of<WiFiNetworkSettingsManager>();

}  // namespace bl::wifi
