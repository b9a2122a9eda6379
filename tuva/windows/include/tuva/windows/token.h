// Whom the calling thread and other processes act for.
#pragma once

#include "tuva/windows/handle.h"
#include "tuva/windows/principals.h"

namespace tuva {
struct ITracer;
}

namespace tuva::windows {

// A token and, where it was loaded for it, the profile of its user.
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

// All of these open for query, duplicate and impersonate.
result_t OpenCurrentThreadToken(AccessToken& token);  // eNotFound: the thread acts for its process
result_t OpenEffectiveToken(AccessToken& token);      // that of the process where the thread has none
result_t OpenProcessTokenById(std::uint32_t processId, AccessToken& token);

// 0 when the principal is the token's user or one of his groups, 1 when not. Groups that can only deny count.
result_t IsTokenMemberOf(const security::PrincipalId& principal, const AccessToken& token);

// 0 for the system and its services, the machine's Administrator, and members of the Administrators.
result_t IsSystemServiceOrAdministrator(const AccessToken& token);
// False also when the process can't be asked.
bool ProcessHasWellKnownSid(std::uint32_t processId, security::WellKnownPrincipal kind);

// These throw std::system_error when the token can't be asked.
winapi::TOKEN_ELEVATION_TYPE GetTokenElevationType(const AccessToken& token);
bool IsAdministratorsMember(const AccessToken& token);

// A token to start processes with. `duplicate` has to be empty; it stays so when the answer is false.
bool DuplicateMaximumAllowedToken(ITracer* tracer, const AccessToken& token, AccessToken& duplicate);
// The same with all rights of an administrator, who may have gone without them; false for other users.
bool GetAdministratorToken(ITracer* tracer, const AccessToken& token, AccessToken& administrator);

// The thread acts for its process until the end of the scope, then for whom it did before. Should that be
// refused, the process ends: going on with the wrong identity would be worse.
class RevertToSelfScope {
public:
    RevertToSelfScope();
    ~RevertToSelfScope();
    RevertToSelfScope(const RevertToSelfScope&) = delete;
    RevertToSelfScope& operator=(const RevertToSelfScope&) = delete;

    // Whom the thread acted for; empty when for its process.
    const AccessToken& caller() const { return caller_; }

private:
    AccessToken caller_;
};

// The thread acts for the token's user until the end of the scope.
class ImpersonationScope {
public:
    explicit ImpersonationScope(const AccessToken& token);
    ~ImpersonationScope();

private:
    RevertToSelfScope before_;
};

}  // namespace tuva::windows
