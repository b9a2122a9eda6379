#include "bl/core/package.h"

#include "bl/product/browser_info.h"
#include "idle_objects.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRegistryRecord kBl, kCryptoHelperProvider, kExpandPathFieldsInSettings,
    kLocalizationShortcut, kOstRemoteApi, kProductInformationProvider, kProductLocaleManager,
    kProductSyncData, kSystemUserIdProvider, kTmEvents, kUiLoadControl, kVespParamResolver;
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
    &kVespParamResolver,
};

extern const ServiceObject kAgreementsPathProvider, kCryptoHelperProviderService, kFaviconDownloader,
    kMachineId, kPasswordGenerator, kPaswordCrypt, kProcessTerminator, kRebrandingProvider, kTuvaTmProvider,
    kUiThemeProvider;
const ServiceObject kObjects[] = {
    kAgreementsPathProvider,
    kCryptoHelperProviderService,
    kFaviconDownloader,
    kMachineId,
    kPasswordGenerator,
    kPaswordCrypt,
    kProcessTerminator,
    kRebrandingProvider,
    kTuvaTmProvider,
    kUiThemeProvider,
    ServiceObject::Of<EolStatus>(),
    ServiceObject::Of<EolStatusProvider>(),
    ServiceObject::Of<RootCertificateStoreService>(),
};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<BrowserInfo>,
};

}  // namespace bl::product
