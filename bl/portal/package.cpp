#include "bl/core/package.h"

#include "bl/portal/automatic_registration.h"
#include "bl/portal/messages.h"
#include "bl/portal/status.h"

namespace bl::portal {

using namespace product_platform;

extern const LogicRegistryRecord kMyAccountInfoProvider, kMyNorvaneAgreementUnacceptor,
    kTolkAutomaticRegistration, kTolkAutomaticRegistrationNotifications, kTolkConnect, kTolkLogic,
    kTolkPreinstalledCredentialsProvider, kTolkPreinstalledCredentialsRegistration, kTolkSettingsCustomizer,
    kTolkStatus;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kMyAccountInfoProvider,
    &kMyNorvaneAgreementUnacceptor,
    &kTolkAutomaticRegistration,
    &kTolkAutomaticRegistrationNotifications,
    &kTolkConnect,
    &kTolkLogic,
    &kTolkPreinstalledCredentialsProvider,
    &kTolkPreinstalledCredentialsRegistration,
    &kTolkSettingsCustomizer,
    &kTolkStatus,
};

extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<PortalMessage, NewDeviceMessage, RegisterAccountMessage,
                              PortalAvailabilityContent, TolkConnectionFailure, TolkAutoRegistered>,
};

}  // namespace bl::portal
