/*
 * Gathers the portal's logic records, its service object and the types of its serialized records
 * into one package object, through which the logics defined in other source files become part of
 * the product.
 */
#include "bl/core/package.h"

#include "bl/portal/automatic_registration.h"
#include "bl/portal/facade.h"
#include "bl/portal/messages.h"
#include "bl/portal/single_sign_on.h"
#include "bl/portal/status.h"

namespace bl::portal {

using namespace product_platform;

// Constants at namespace scope are private to their source file by default, so these names link
// only because the definitions say `extern` too.
extern const LogicRegistryRecord kMyAccountInfoProvider, kMyNorvaneAgreementUnacceptor,
    kSsoOptionsAvailability, kTolkAutomaticRegistration, kTolkAutomaticRegistrationNotifications,
    kTolkConnect, kTolkFacade, kTolkLogic, kTolkPreinstalledCredentialsProvider,
    kTolkPreinstalledCredentialsRegistration, kTolkSettingsCustomizer, kTolkStatus, kXmppClient;
// Holds addresses rather than copies, so the table doesn't depend on the order in which source
// files initialize their records. A logic needs both a declaration above and an entry here.
constexpr const LogicRegistryRecord* kLogics[] = {
    &kMyAccountInfoProvider,
    &kMyNorvaneAgreementUnacceptor,
    &kSsoOptionsAvailability,
    &kTolkAutomaticRegistration,
    &kTolkAutomaticRegistrationNotifications,
    &kTolkConnect,
    &kTolkFacade,
    &kTolkLogic,
    &kTolkPreinstalledCredentialsProvider,
    &kTolkPreinstalledCredentialsRegistration,
    &kTolkSettingsCustomizer,
    &kTolkStatus,
    &kXmppClient,
};

extern const ServiceObject kDeviceInfoProvider;
const ServiceObject kObjects[] = {kDeviceInfoProvider};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<PortalMessage, NewDeviceMessage, RegisterAccountMessage,
                              PortalAvailabilityContent, TolkConnectionFailure, TolkAutoRegistered,
                              ConnectedByXmpp, SsoAvailabilityCache, SsoProviderAvailability>,
};

}  // namespace bl::portal
