#include "bl/core/package.h"

#include "idle_objects.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRegistryRecord kBl, kCryptoHelperProvider, kExpandPathFieldsInSettings,
    kLocalizationShortcut, kOstRemoteApi, kProductInformationProvider, kProductLocaleManager,
    kProductSyncData, kSystemUserIdProvider, kTmEvents, kUiLoadControl, kVxProductDetector;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kBl,
    &kCryptoHelperProvider,
    &kExpandPathFieldsInSettings,
    &kLocalizationShortcut,
    &kOstRemoteApi,
    &kProductInformationProvider,
    &kProductLocaleManager,
    &kProductSyncData,
    &kSystemUserIdProvider,
    &kTmEvents,
    &kUiLoadControl,
    &kVxProductDetector,
};

extern const ServiceObject kAgreementsPathProvider, kCryptoHelperProviderService, kMachineId, kPaswordCrypt,
    kProcessTerminator, kRebrandingProvider, kTuvaTmProvider;
const ServiceObject kObjects[] = {
    kAgreementsPathProvider,
    kCryptoHelperProviderService,
    kMachineId,
    kPaswordCrypt,
    kProcessTerminator,
    kRebrandingProvider,
    kTuvaTmProvider,
    ServiceObject::Of<EolStatus>(),
    ServiceObject::Of<EolStatusProvider>(),
    ServiceObject::Of<FaviconDownloader>(),
    ServiceObject::Of<PasswordGenerator>(),
    ServiceObject::Of<RootCertificateStoreService>(),
    ServiceObject::Of<UiThemeProvider>(),
};

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::product
