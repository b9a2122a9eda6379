/*
 * Collects the logic records of the VPN part and its three record types into one package object.
 * Each record is defined next to its logic, so this code needs just the declarations and takes
 * their addresses. A logic passes through two lists here, the declarations and then the pointer
 * table, and `kPackage` refers to that table.
 */
#include "bl/core/package.h"

#include "bl/vpn/regional_settings.h"
#include "connection_statistics.h"

namespace bl::vpn {

using namespace product_platform;

// These have no initializers, so they are declarations. Every name must match a definition in this
// same namespace that is also marked `extern`, because a const at namespace scope otherwise has
// internal linkage and the link fails.
extern const LogicRegistryRecord kInfraRequestErrorPublisher, kUpdatableBaseLogic,
    kVpnClientSettingsInitializer, kVpnClientFacade, kVpnConnection, kLocationsProvider,
    kVpnProviderRegionalSettingsRequester, kVpnProviderModeRequester, kPreferredVpnProviderConfigurator,
    kCurrentVpnProvider, kVpnTrafficLeakPrevention, kVpnConnectionSettingsProvider,
    kVpnProtocolSettingsProvider, kVpnDnsServerSettingsProvider, kVpnMtuSettingsProvider,
    kVpnProtocolAvailabilityProvider, kSplitTunnelingSettingsProvider, kSplitTunnelingSupportState,
    kWireguardGoModuleLoader, kActionDecidersOnVpnConnection, kVpnConnectionSettingsOverrider,
    kDashboardLocationSettingsManager, kVpnReadinessStateProvider, kKnownInfraProblemsProvider,
    kVpnDisconnectorByRestrictions, kVpnStartupConnectionLogic, kVpnConnectionStatistics,
    kProtectionFeaturesProvider;
// The address of a static object is a constant expression, so the table can be `constexpr`
// although the records are defined elsewhere. A logic that is declared above but not listed here
// stays out of the package.
constexpr const LogicRegistryRecord* kLogics[] = {
    &kInfraRequestErrorPublisher,
    &kUpdatableBaseLogic,
    &kVpnClientSettingsInitializer,
    &kVpnClientFacade,
    &kVpnConnection,
    &kLocationsProvider,
    &kVpnProviderRegionalSettingsRequester,
    &kVpnProviderModeRequester,
    &kPreferredVpnProviderConfigurator,
    &kCurrentVpnProvider,
    &kVpnTrafficLeakPrevention,
    &kVpnConnectionSettingsProvider,
    &kVpnProtocolSettingsProvider,
    &kVpnDnsServerSettingsProvider,
    &kVpnMtuSettingsProvider,
    &kVpnProtocolAvailabilityProvider,
    &kSplitTunnelingSettingsProvider,
    &kSplitTunnelingSupportState,
    &kWireguardGoModuleLoader,
    &kActionDecidersOnVpnConnection,
    &kVpnConnectionSettingsOverrider,
    &kDashboardLocationSettingsManager,
    &kVpnReadinessStateProvider,
    &kKnownInfraProblemsProvider,
    &kVpnDisconnectorByRestrictions,
    &kVpnStartupConnectionLogic,
    &kVpnConnectionStatistics,
    &kProtectionFeaturesProvider,
};
extern const Package kPackage{
    .logics = kLogics,
    .records =
        tuva::kRecords<vesp::RegionalSettings, LocationConnectionStatistic, MultiHopConnectionStatistic>};

}  // namespace bl::vpn
