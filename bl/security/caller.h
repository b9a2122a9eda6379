// Identifies the current thread's caller. All functions throw on failure.
#pragma once

#include <memory>

#include "bl/security/secure_desktop_sessions.h"

namespace huxwend_common::secure_desktop {

struct ISecureDesktopHelpers {
    using Manager = authentication::IAuthenticationManager;

    virtual ~ISecureDesktopHelpers() = default;
    // Returns null if `credentials` is empty.
    virtual Manager::Token CreateTokenFromCredentials(Manager& manager,
                                                      const tuva::any_struct_t& credentials) const = 0;
    virtual Manager::Token GetCallerToken(Manager& manager) const = 0;
    virtual SessionId GetSessionId(bool useCallContext) const = 0;
    virtual bool IsCallerAdministrator() const = 0;
};

std::shared_ptr<const ISecureDesktopHelpers> CreateSecureDesktopHelpers(tuva::IServiceLocator& locator);

// Returns true also for LocalSystem, LocalService, and administrators without elevated rights.
bool ActsForAdministrator();

}  // namespace huxwend_common::secure_desktop
