#include "host/framework/module_objects.h"

#include <algorithm>

namespace host {
namespace {

// By number: the host asks for these classes whether the module that it loads has them or not.
constexpr struct {
    std::uint32_t clsid;
    std::uint32_t interfaces[10];
} kClasses[] = {
    // clang-format off
    // Service objects
    {0x39B33E28, {               // the product's service:
                  0xEFC9C78F,    //   IBlCoreService
                  0xD0875A0A,    //   IBlSettings
                  0x3EED275C}},  //   ITmCallbacks
    {0xAE855A6D, {0xF94230F8}},  // BlPersistentStorageService: IBlPersistentStorage
    {0x2C18C5D5, {0x8F0D2A22}},  // FeatureUsageStatisticsStorage: IFeatureUsageStatisticsStorage
    {0x529AFF1C, {0x0EC2A67B}},  // ScanTaskStatisticsStorage: IScanTaskStatisticsStorage
    {0x03B5FAFC, {0x261FE434}},  // BundleStandaloneStorageAccessor: IBundleStandaloneStorage
    {0x71052B2B, {0x11364BFA}},  // CryptoHelperProviderService
    {0xB4DDE122, {0x11FD027E}},  // PaswordCrypt: IPasswordCrypt
    {0x065F0EE7, {0x1EF0BDDA}},  // RebrandingProvider: IRebrandingProvider
    {0xC21C60BF, {0x2D813467}},  // FaviconDownloader
    {0xE5C355C9, {0xCCA13146}},  // the process terminator
    {0x3C73E443, {0xD7CF7555, 0xE619EE58}},  // MachineId
    {0x28150FCA, {               // TuvaTmProvider:
                  0x1DD70F8C,    //   ITaskManager2
                  0x93C8F9F5}},
    {0xAEA4BF05, {0xFCE4560E}},  // AgreementsPathProvider
    {0xBF3C4CF3, {               // the device information:
                  0xF6AC6B63,    //   IDeviceInfoProvider
                  0x022C05E7}},  //   IDeviceHardwareId
    {0xD7187292, {               // AgreementsService:
                  0x8D359518,    //   IAgreementsService
                  0x429E242A,    //   IAgreementsPath
                  0x4455ECDE}},  //   IAgreementFactRegisteredEventSubscription
    {0x363CDEE0, {               // AgreementsManager:
                  0x6FB48615,    //   IAgreementsManager
                  0x869F8511,    //   IAgreementsManagerInit
                  0x599793EB,    //   IAgreementsManagerReset
                  0x9CF7B244,    //   IFeaturePermissionChecker
                  0xFE47376C,    //   IFeatureAllowedChecker2
                  0xEAE8FA8A,    //   IFeatureAllowedChecker3
                  0xE844274F,    //   IFeatureAllowedChecker4
                  0xBC641AAD,    //   IAgreementFactsProvider
                  0xAD548409,    //   IAgreementsStatisticsSender
                  0x11875CA6}},  //   IUserAgreementsProvider
    {0xF65AF14B, {               // AcceptanceFactChangedEventDispatcher:
                  0xF501F231,    //   IAgreementChangedEventsSubscription
                  0xE71C484B}},  //   IAcceptanceFactEventQueue
    {0xD02D11A3, {0xA47BF9AF}},  // StatisticSendTask: IStatisticSendTask
    {0xFC3DF80E, {               // ZephAdditionalInfoProvider:
                  0x9D19ED4C,    //   IZephAdditionalInfoProvider
                  0x6E04C733}},  //   IZephAdditionalInfoCache
    {0x661D9829, {0xB8EDE4DC}},  // the WLAN profiles: IWlanApiProfile
    {0x1FC9A1C5, {               // WlanAccessLimitation:
                  0xF20176C0,    //   IWlanAccessLimitation
                  0xF12617B0}},  //   IWlanAccessLimitationEventsSubscription
    {0xC6E7DF6C, {0xBCF2E734}},  // SetupProcessWrapper: ISetupProcessWrapper
    {0x60C4C05D, {0x2FE9F3AB}},  // the resources of a setup program: IStartupResourcesExtractor
    {0xFBE89CB4, {0x1A009446}},  // HardcodedSourcesProvider: ISourcesProvider
    {0xEDDA2305, {0x078D9945}},  // ProductSettingsUpgrader: IProductSettingsUpgrader
    {0x3B557A59, {               // AuthenticationManagerImpl:
                  0xF2286D8A,    //   IAuthenticationManager
                  0x474BE67E,    //   IPermissionChecker
                  0xEA2D7AAA}},  //   IAuthenticationEventReporter
    {0x566CBD6C, {0xBC343113}},  // PasswordProtectionManagerImpl: IPasswordProtectionManager
    {0xC7FAE98F, {0x3563FC3B}},  // AdminCredentialsCheckerImpl
    {0x61E1AFD0, {0x25121127}},  // the security facade: ISecurityFacade
    {0x33F2EECD, {0xC4616AA1}},  // the facade of system information
    {0xADB8AF51, {0xAEB4490A}},  // RegistryMonitor
    {0xBDA671CD, {0xEEE14441}},  // SafeCryptoAPIProxyImpl: ISafeCryptoAPI
    {0x680161A1, {0x734E9259}},  // CryptoProviderFactoryImpl: ICryptoProviderFactory
    {0x155FAF48, {0x232E0F9C}},  // SecureDesktopController: ISecureDesktopController
    {0xCB314CFD, {0xD77CC4F0, 0x8E9FEBA8}},  // SecureDesktopSessionsManager
    {0xA7732143, {0xFB3BCA76}},  // SecureDesktopVerdictsStorage
    {0x81EFC0E8, {               // SecurityController:
                  0xBD5F8D26,    //   ISecurityController
                  0xE4F86DBE}},  //   IOstrelTmFacadeSecurityController
    {0xD899BE2B, {0x3A5F531A}},  // SecureOstrelTmFacade: ISecureOstrelTmFacadeFactory
    {0xA37C3097, {               // the authorization events:
                  0xD4A0D10F,    //   IAuthorizationEventSink
                  0xE7010DC5}},  //   IAuthorizationEventSubscription
    {0x5577D02A, {0xE76AF740}},  // the certificate stores: ISystemCertificateStores
    {0xBDD5F0E1, {               // RemoteOstrelClientFactory:
                  0x07F616C9,    //   IOstrelTmRemoteUiFacadeFactory
                  0x7D3D1FEB,    //   IOstrelTmUiFacadeFactory
                  0x0EF191F5,    //   IOstrelTmClientFacadeFactory
                  0xEC6C3A30,    //   IOstrelTmShellExFacadeFactory
                  0xEBB6F7B7}},  //   IOstrelMessageReceiverFactory
    {0xFD00DB5B, {0x6F7B98BA}},  // ReportCleanerProxy: IReportCleanerFacade
    {0xC6F4FB25, {0x1F47417E}},  // ReportStateProvider: IReportStateProvider

    // Logics that the host manages
    {0x2EF97D68, {               // NotificationSettingsService:
                  0x2CF7ABF0,    //   INotificationSettingsService
                  0x87032094,    //   INotificationSettingsServiceEventsSubscription
                  0xE27752AF,    //   INotificationSettings
                  0x5E3E5217,    //   INotificationSettingsAccessor
                  0xAA7723D8,    //   IServiceSettingsConsumer
                  0x39BC04B7}},  //   IServiceSettingsInitializer
    {0x74F42295, {               // FeatureFlags:
                  0xCF5935EC,    //   IFeatureFlags
                  0x7FB561D7}},  //   IFeatureFlagsEventsSubscription
    {0x102EE6A9, {               // ProductFeatureProvider:
                  0x26745B50,    //   IProductFeatureProvider
                  0x83F6C0C7,    //   IProductFeatureBlockManager
                  0x04AB3F50,    //   IProductFeatureProvider2
                  0x01737F5E}},  //   IProductFeatureProviderEventsSubscription
    {0xBBB315A5, {0xA7DE4FBE}},  // FeatureUsageStatistics: IFeatureUsageControlFactory
    {0xA9EFCBB5, {               // ErrorReportingLogic:
                  0x58CF2703,    //   IInstallerLogsReporter
                  0x8D930BDF,    //   IErrorReporting
                  0x2DBEFFD9,    //   IErrorReports
                  0xBE2A9056,    //   IFeedbackReports
                  0x203E73A3}},  //   IErrorReportingEventsSubscription
    {0xB6A39A02, {               // the statistics of in-product messages:
                  0xE0900287,    //   IIpmStatistics
                  0x0F7EE5DF}},  //   IIpmStatisticsSender
    {0x9F312C64, {               // IpmNewsProviderLogic:
                  0x4D2952FF,    //   IIpmNewsProviderFactory
                  0x71368C51}},  //   IIpmNewsProviderEventsSubscription
    {0x40737162, {0xC940D903}},  // IpmRepeatableContentMarker: IIpmRepeatableContentMarker
    {0x0EEA6DD4, {               // NewsNotifications:
                  0x592D0741,    //   INewsNotifications
                  0x53CF3C84}},  //   INewsNotificationsEventsSubscription
    {0xB4D5A6B8, {               // IpmUserPreferencesPersistentStorageLogic:
                  0x39D6471B,    //   IIpmUserPreferencesPersistentStorage
                  0xBE3AF8B9,    //   IIpmUserPreferencesSettingsInit
                  0x2428FF49,    //   IIpmUserPreferencesSettings
                  0xA805E6AE,    //   IIpmUserPreferencesAccess
                  0x6F0CEB0C}},  //   IIpmUserPreferencesEventsSubscription
    {0x752EC0A1, {0x6407EB6D}},  // IpmService: IIpmService
    {0x215A12B3, {               // ComponentsUpdater:
                  0x3E132495,    //   IUpdateCategoriesProvider
                  0x2BD62D1A,    //   IComponentsUpdateChecker
                  0xEE8D2DFC,    //   IProductMalfunctionState
                  0xCEC7466B,    //   IUpdatingCategories
                  0x160D15CF,    //   IComponentsUpdaterSetup
                  0xD42B8CFC}},  //   IUpdateFilters
    {0x288A7440, {               // AutoUpdate:
                  0x0467F56F,    //   IAutoUpdate
                  0x041C7E93,    //   IAutoUpdateEventsSubscription
                  0xC4A7A6E5,    //   IAutoUpdateInfo
                  0xCCF243A3,    //   IAutoUpdateConstruct
                  0xEBF4608F}},  //   IAutoUpdateSettings
    {0x5006D783, {0x9C1CC97E}},  // UpdaterIdentity: IUpdaterIdentity
    {0x6DFBA59D, {0x207AA88D}},  // RebootAfterUpdate: IRebootAfterUpdate
    {0xFD860723, {               // UpdateHistory:
                  0xD4E463AC,    //   IUpdateHistory
                  0x16999A5A}},  //   IUpdateHistoryFlag
    {0x2AF147B0, {0x5CA24B08}},  // VpnBundleInfoProvider: IVpnBundleInfoProvider
    {0x84F1C407, {0x00ED623B}},  // PersistentStorage: IPersistentStorageService
    {0xF54C7DA0, {               // ProxySettingsProvider:
                  0xDD4C14C3,    //   IProxyProvider
                  0x4081CB4F,    //   IProxyCredentialsRequester
                  0xC5BF34AF,    //   IProxyCredentialsAsyncRequester
                  0x219BD025,    //   IProxyAuthStore
                  0x7104A65B,    //   IProxyPromptControl
                  0xA2079C72,    //   IProxySettingsControl
                  0xD5F50393,    //   IProxySettingsInput
                  0x80822119}},  //   IProxySettingsAccess
    {0xEE33C482, {0xAD95B0C3}},  // ZEPHMonitorLogic: IZEPHMonitor
    {0x991C0BFA, {0x9002FE64}},  // UserUrlReservationManager: IUserUrlReservationManager
    {0x1B7409B0, {               // CertificateCheckerLogic:
                  0xF44FB957,    //   ICertificateChecker
                  0x626BF7DD}},  //   ICertificateValidator
    {0x033FC6D8, {0xA0CBAB24}},  // WebViewProtectionLogic: IWebViewProtection
    {0x45671882, {               // VpnClientLogic:
                  0xF0176A00,    //   IComponentSettingsInit
                  0x0D3912AB}},  //   IComponentSettings
    {0xF84A914C, {0xD86DAF92}},  // AccessPointAuthorizer: IAccessPointAuthorizer
    {0x9D253F97, {               // VpnConnectionSettingsOverrider:
                  0x85D17540,    //   IVpnConnectionSettingsOverrider
                  0x8B3A2D59}},  //   IVpnConnectionSettingsOverride
    {0x6335C03E, {0x0D025C4A}},  // QrCodeRequesterImpl: IQrCodeRequester
    {0xC024E33D, {               // the acquisition offers:
                  0x6994BE9F,    //   IAcquisitionOfferConfigurator
                  0x01EBAC83}},  //   IAcquisitionOfferProvider
    {0x0D6394D2, {0x2D02F863}},  // ProductCatalogProvider: IProductCatalogProvider
    {0x2CD5E449, {               // TolkFacadeLogic:
                  0x519386ED,    //   ITolkFacade
                  0xF160582A,    //   ITolkFacadeEventsSubscription
                  0x41273B80}},  //   IDeanonymizationPerformerCallback
    {0x6B3036D8, {0x276E15E7}},  // SsoOptionsAvailabilityLogic: ISsoOptionsAvailability
    {0x2CD0E157, {               // SettingsControlFacade:
                  0x50DFFDF3,    //   ISettingsControlFacade
                  0xF6C00038}},  //   ISecuredSettingsControl
    {0x1C7BD530, {               // RuvedorBase:
                  0xABE770CC,    //   IRuvedorBase
                  0xCE3E2EA3}},  //   IRuvedorBaseEventsSubscription
    {0x734FFA2C, {0xCCD853A8}},  // UiServiceLocatorRegistry: IUiServiceLocatorProvider
    {0xB1D40562, {0x66EDD394}},  // SystemUserIdProvider: ISystemUserIdProvider
    // clang-format on
};

}  // namespace

tuva::ClassId ClassServing(tuva::InterfaceId iid) {
    if (iid == tuva::IObject::kIid) return {};
    for (const auto& [clsid, interfaces] : kClasses)
        if (std::ranges::count(interfaces, Code(iid))) return tuva::ClassId{clsid};
    return {};
}

bool IsMadeForEachRequest(tuva::ClassId clsid) {
    constexpr tuva::ClassId kSetupProcessWrapper{0xC6E7DF6C};
    return clsid == kSetupProcessWrapper;
}

}  // namespace host
