#include "bl/core/package.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRecord kBl, kCryptoHelperProvider, kExpandPathFieldsInSettings, kLocalizationShortcut,
    kOstRemoteApi, kProductInformationProvider, kProductLocaleManager, kProductSyncData, kTmEvents,
    kUiLoadControl, kVxProductDetector;
constexpr const LogicRecord* kLogics[] = {
    &kBl,
    &kCryptoHelperProvider,
    &kExpandPathFieldsInSettings,
    &kLocalizationShortcut,
    &kOstRemoteApi,
    &kProductInformationProvider,
    &kProductLocaleManager,
    &kProductSyncData,
    &kTmEvents,
    &kUiLoadControl,
    &kVxProductDetector,
};

extern const ServiceObject kCryptoHelperProviderService, kPaswordCrypt, kTuvaTmProvider;
const ServiceObject kObjects[] = {kCryptoHelperProviderService, kPaswordCrypt, kTuvaTmProvider};

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::product
