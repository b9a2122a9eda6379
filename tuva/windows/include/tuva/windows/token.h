// Access tokens of threads and processes, and impersonation.
#pragma once

#include <functional>

#include "tuva/windows/handle.h"
#include "tuva/windows/principals.h"

namespace tuva {
struct ITracer;
}

namespace tuva::windows {

// Owns a token and, if it was loaded, the profile of its user.
class AccessToken {
public:
    AccessToken() = default;
    explicit AccessToken(winapi::HANDLE token, winapi::HANDLE profile = {})
        : token_(token), profile_(profile) {}
    AccessToken(AccessToken&& other) noexcept
        : token_(std::move(other.token_)), profile_(std::exchange(other.profile_, {})) {}
    AccessToken& operator=(AccessToken&& other) noexcept {
        std::swap(token_, other.token_);
        std::swap(profile_, other.profile_);
        return *this;
    }
    ~AccessToken() { static_cast<void>(UnloadProfile()); }

    explicit operator bool() const { return static_cast<bool>(token_); }
    winapi::HANDLE get() const { return token_.get(); }

    result_t UnloadProfile();

    result_t GetUserSid(security::PrincipalId& user) const;
    result_t GetSession(std::uint32_t& session) const;

private:
    Handle token_;
    winapi::HANDLE profile_{};
};

// These functions open tokens for queries, duplication, and impersonation.
result_t OpenCurrentThreadToken(AccessToken& token);  // eNotFound without impersonation
result_t OpenEffectiveToken(AccessToken& token);      // the process's token without impersonation
result_t OpenProcessTokenById(std::uint32_t processId, AccessToken& token);

// Returns 0 if the principal is the token's user or one of its groups, including deny-only groups, else 1.
result_t IsTokenMemberOf(const security::PrincipalId& principal, const AccessToken& token);

// Both functions return 0 for LocalSystem, LocalService, the machine's Administrator, and members of
// Administrators. `isMember` returns 0 or 1, like IsTokenMemberOf.
result_t IsSystemServiceOrAdministrator(const AccessToken& token);
result_t IsSystemServiceOrAdministrator(
    const std::function<result_t(const security::PrincipalId& principal)>& isMember);
// Also returns false if the process can't be queried.
bool ProcessHasWellKnownSid(std::uint32_t processId, security::WellKnownPrincipal kind);

// Both functions throw std::system_error if the token can't be queried.
winapi::TOKEN_ELEVATION_TYPE GetTokenElevationType(const AccessToken& token);
bool IsAdministratorsMember(const AccessToken& token);

// Creates a token that can start processes. `duplicate` must be empty, and remains empty on failure.
bool DuplicateMaximumAllowedToken(ITracer* tracer, const AccessToken& token, AccessToken& duplicate);
// Does the same with full administrator rights, even if `token` has limited ones. Returns false if the user
// isn't an administrator.
bool GetAdministratorToken(ITracer* tracer, const AccessToken& token, AccessToken& administrator);

// Stops impersonation until the end of the scope, and then restores it. If that fails, ends the process,
// because the wrong identity would be worse.
class RevertToSelfScope {
public:
    RevertToSelfScope();
    ~RevertToSelfScope();
    RevertToSelfScope(const RevertToSelfScope&) = delete;
    RevertToSelfScope& operator=(const RevertToSelfScope&) = delete;

    // The impersonated user. Empty if there was none.
    const AccessToken& caller() const { return caller_; }

private:
    AccessToken caller_;
};

// Impersonates the token's user until the end of the scope.
class ImpersonationScope {
public:
    explicit ImpersonationScope(const AccessToken& token);
    ~ImpersonationScope();

private:
    RevertToSelfScope before_;
};

}  // namespace tuva::windows
