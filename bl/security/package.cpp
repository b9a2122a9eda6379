#include "bl/core/package.h"

namespace bl::security {

using namespace product_platform;

extern const ServiceObject kAdminCredentialsChecker, kAuthenticationManager, kAuthorizationEventsRelay,
    kPasswordProtectionManager, kSecureDesktopController, kSecureDesktopSessionsManager,
    kSecureDesktopVerdictsStorage, kSecureTmFacadeFactory, kSecurityController, kSecurityFacade,
    kSysInfoFacade;
const ServiceObject kObjects[] = {kAdminCredentialsChecker,
                                  kAuthenticationManager,
                                  kAuthorizationEventsRelay,
                                  kPasswordProtectionManager,
                                  kSecureDesktopController,
                                  kSecureDesktopSessionsManager,
                                  kSecureDesktopVerdictsStorage,
                                  kSecureTmFacadeFactory,
                                  kSecurityController,
                                  kSecurityFacade,
                                  kSysInfoFacade};
extern const LogicRegistryRecord kGuessBrake;
constexpr const LogicRegistryRecord* kLogics[] = {&kGuessBrake};
extern const Package kPackage{.logics = kLogics, .objects = kObjects};

}  // namespace bl::security
