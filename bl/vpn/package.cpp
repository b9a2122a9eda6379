#include "bl/core/package.h"

#include "bl/vpn/regional_settings.h"

namespace bl::vpn {

using namespace product_platform;

extern const LogicRegistryRecord kInfraRequestErrorPublisher, kUpdatableBaseLogic, kVpnClientSettingsInitializer, kVpnClientFacade, kVpnConnection,
    kLocationsProvider, kVpnProviderRegionalSettingsRequester, kVpnProviderModeRequester,
    kPreferredVpnProviderConfigurator, kCurrentVpnProvider, kVpnTrafficLeakPrevention,
    kVpnConnectionSettingsProvider, kVpnProtocolSettingsProvider, kVpnDnsServerSettingsProvider,
    kVpnMtuSettingsProvider, kVpnProtocolAvailabilityProvider, kSplitTunnelingSettingsProvider,
    kSplitTunnelingSupportState, kWireguardGoModuleLoader, kActionDecidersOnVpnConnection,
    kVpnConnectionSettingsOverrider;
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
};
extern const Package kPackage{.logics = kLogics, .records = tuva::kRecords<vesp::RegionalSettings>};

}  // namespace bl::vpn
