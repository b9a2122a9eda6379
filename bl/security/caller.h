// Who calls on this thread. Everything here throws when that can't be found out.
#pragma once

#include <memory>

#include "bl/security/secure_desktop_sessions.h"

namespace huxwend_common::secure_desktop {

struct ISecureDesktopHelpers {
    using Manager = authentication::IAuthenticationManager;

    virtual ~ISecureDesktopHelpers() = default;
    // Null for an empty holder.
    virtual Manager::Token CreateTokenFromCredentials(Manager& manager,
                                                      const tuva::any_struct_t& credentials) const = 0;
    virtual Manager::Token GetCallerToken(Manager& manager) const = 0;
    virtual SessionId GetSessionId(bool useCallContext) const = 0;
    virtual bool IsCallerAdministrator() const = 0;
};

std::shared_ptr<const ISecureDesktopHelpers> CreateSecureDesktopHelpers(tuva::IServiceLocator& locator);

// Also true for the system, and for an administrator who goes without his rights.
bool ActsForAdministrator();

}  // namespace huxwend_common::secure_desktop
