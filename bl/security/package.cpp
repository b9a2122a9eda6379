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
extern const Package kPackage{.objects = kObjects};

}  // namespace bl::security
