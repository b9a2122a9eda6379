// Records connection requests for the feature statistics: at startup or wake-up, by Wi-Fi protection, or for
// a website.
#include "connection_statistics.h"

#include "bl/core/logic.h"
#include "bl/statistics/feature_usage.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/providers.h"
#include "bl/vpn/scenarios.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/vpn_statements.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using tuva::string8_t;

// Source and action numbers of the user interface.
constexpr std::uint32_t kLocationGroup = 26;
// Replaces the location group when a proxy location is chosen. Each group goes with its own record
// type, so the two must be switched together.
constexpr std::uint32_t kMultiHopGroup = 29;
constexpr std::uint32_t kConnectionAction = 22;

// Returns null if the connection isn't recorded.
const char* TriggerOf(ConnectionScenario scenario) {
    // The groups are tested in turn, and the first match names the trigger. Null tells
    // OnConnectionInitiated to skip the scenario.
    if (IsWiFiConnectionScenario(scenario)) return "WiFi";
    if (IsWebConnectionScenario(scenario)) return "Browser";
    return scenario == ConnectionScenario::InitiateVpnConnectionAtStartup ? "ProductStartup" : nullptr;
}

class VpnConnectionStatistics final
    : public Logic<
          VpnConnectionStatistics,
          Requires<IVpnStatementProvider, IDashboardLocationSettingsManager, IFeatureUsageControlFactory>,
          Follows<IVpnConnectionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x01B365A7};
    static constexpr char kName[] = "VpnConnectionStatistics";

    using Logic::Logic;

    // Only the scenario is taken from the request; the location comes from the dashboard settings.
    // An unrecorded scenario returns sOk before any other component is called.
    result_t OnConnectionInitiated(const ConnectionSettings& settings) override {
        const char* const trigger = TriggerOf(settings.scenario);
        return trigger ? Guarded([&] { Record(trigger); }) : tuva::sOk;
    }

private:
    void Record(const char* trigger) {
        LocationSettings chosen;
        // The manager returns the choice after its own feature checks, so a location that isn't
        // permitted arrives empty and is recorded as the optimal one.
        tuva::Check(Get<IDashboardLocationSettingsManager>().GetLocationSettings(chosen));
        tuva::InterfacePtr<IProtectionUsageControl> control;
        tuva::Check(
            Get<IFeatureUsageControlFactory>().CreateProtectionUsageControl(u"VPNConnection", control));

        // Takes the record by value and as `auto`, so one lambda can complete both types. Each
        // must have `location`, `provider` and `trigger`; the field that differs is set by the
        // caller below.
        const auto report = [&](std::uint32_t group, auto record) {
            record.location = chosen.location;
            record.provider = AcceptedProvider();
            record.trigger = trigger;
            tuva::Check(control->AddUiStatistic(group, kConnectionAction, u"", tuva::any_struct_t(record)));
        };
        // Tests whether the optional is set, not its text, so a proxy location that is present but
        // empty still counts as multi-hop.
        if (chosen.proxyLocation) {
            report(kMultiHopGroup, MultiHopConnectionStatistic{.proxyLocation = *chosen.proxyLocation});
        } else {
            report(kLocationGroup, LocationConnectionStatistic{.profile = chosen.profile.value_or("")});
        }
    }

    // Returns an empty name if no statement is accepted.
    std::string_view AcceptedProvider() {
        tuva::InterfacePtr<IVpnStatement> statement;
        tuva::Check(Get<IVpnStatementProvider>().GetAcceptedStatement(statement));
        // Null after a successful call is the normal case of no accepted statement. A failed call
        // is different: Check stops the recording.
        if (!statement) return {};
        vpn_client_facade::VpnProvider provider{};
        tuva::Check(statement->GetProvider(provider));
        // An unsupported provider is recorded with an empty name too, so the record alone can't
        // tell it from a missing statement.
        return IsSupported(provider) ? GetName(provider) : "";
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnConnectionStatistics =
    LogicRegistryRecord::Of<VpnConnectionStatistics>();

}  // namespace bl::vpn
