#include "tuva/windows/token.h"

#include <algorithm>
#include <exception>

#include "tuva/windows/windows_error.h"
#include "winapi/processes.h"
#include "winapi/sync.h"

namespace tuva::windows {
namespace {

constexpr winapi::DWORD kAccess = winapi::TOKEN_QUERY | winapi::TOKEN_DUPLICATE | winapi::TOKEN_IMPERSONATE;

template <class T>
result_t ReadValue(winapi::HANDLE token, winapi::TOKEN_INFORMATION_CLASS what, T& value) {
    winapi::DWORD size = sizeof(value);
    return winapi::GetTokenInformation(token, what, &value, size, &size) ? sOk : ResultCodeFromLastError();
}

result_t OpenProcessToken(winapi::HANDLE process, AccessToken& token) {
    winapi::HANDLE opened{};
    if (!winapi::OpenProcessToken(process, kAccess, &opened)) return ResultCodeFromLastError();
    token = AccessToken(opened);
    return sOk;
}

bool IsSid(const security::PrincipalId& sid) {
    constexpr std::size_t kHead = 8;
    return sid.size() >= kHead && sid[0] == 1 && sid.size() == winapi::GetLengthSid(sid.data());
}

}  // namespace

result_t AccessToken::UnloadProfile() {
    const winapi::HANDLE profile = std::exchange(profile_, {});
    if (profile == winapi::HANDLE{}) return sOk;
    return winapi::UnloadUserProfile(get(), profile) ? sOk : ResultCodeFromLastError();
}

result_t AccessToken::GetUserSid(security::PrincipalId& user) const {
    struct {
        winapi::TOKEN_USER record;
        std::uint8_t sid[winapi::SECURITY_MAX_SID_SIZE];
    } buffer;
    if (const result_t read = ReadValue(get(), winapi::TokenUser, buffer); Failed(read)) return read;
    const auto* sid = static_cast<const std::uint8_t*>(buffer.record.User.Sid);
    user.assign(sid, sid + winapi::GetLengthSid(sid));
    return sOk;
}

result_t AccessToken::GetSession(std::uint32_t& session) const {
    return ReadValue(get(), winapi::TokenSessionId, session);
}

result_t OpenCurrentThreadToken(AccessToken& token) {
    const auto open = [&](winapi::BOOL asSelf) {
        winapi::HANDLE opened{};
        if (!winapi::OpenThreadToken(winapi::GetCurrentThread(), kAccess, asSelf, &opened))
            return winapi::GetLastError();
        token = AccessToken(opened);
        return winapi::ERROR_SUCCESS;
    };
    winapi::DWORD error = open(winapi::TRUE);
    if (error == winapi::ERROR_ACCESS_DENIED) error = open(winapi::FALSE);
    return error == winapi::ERROR_NO_TOKEN ? eNotFound : ResultCodeFromSystemError(error);
}

result_t OpenEffectiveToken(AccessToken& token) {
    const result_t ofThread = OpenCurrentThreadToken(token);
    return ofThread == eNotFound ? OpenProcessToken(winapi::GetCurrentProcess(), token) : ofThread;
}

result_t OpenProcessTokenById(std::uint32_t processId, AccessToken& token) {
    const Handle process(winapi::OpenProcess(winapi::PROCESS_QUERY_INFORMATION, winapi::FALSE, processId));
    return process ? OpenProcessToken(process.get(), token) : ResultCodeFromLastError();
}

result_t IsTokenMemberOf(const security::PrincipalId& principal, const AccessToken& token) {
    if (!IsSid(principal)) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        std::vector<std::uint8_t> buffer(16384);
        for (;;) {
            winapi::DWORD size = static_cast<winapi::DWORD>(buffer.size());
            if (winapi::GetTokenInformation(token.get(), winapi::TokenGroupsAndPrivileges, buffer.data(),
                                            size, &size))
                break;
            if (winapi::GetLastError() != winapi::ERROR_INSUFFICIENT_BUFFER) return ResultCodeFromLastError();
            buffer.resize(size);
        }
        const auto& groups = *reinterpret_cast<const winapi::TOKEN_GROUPS_AND_PRIVILEGES*>(buffer.data());
        for (winapi::DWORD i = 0; i < groups.SidCount; ++i)
            if (winapi::EqualSid(groups.Sids[i].Sid, principal.data())) return sOk;

        security::PrincipalId user;
        if (const result_t read = token.GetUserSid(user); Failed(read)) return read;
        return user == principal ? sOk : sFalse;
    });
}

result_t IsSystemServiceOrAdministrator(const AccessToken& token) {
    return IsSystemServiceOrAdministrator([&](const auto& sid) { return IsTokenMemberOf(sid, token); });
}

result_t IsSystemServiceOrAdministrator(
    const std::function<result_t(const security::PrincipalId& principal)>& isMember) {
    using enum security::WellKnownPrincipal;
    result_t member = sFalse;
    for (const auto kind : {LocalSystem, LocalService, Administrator, Administrators}) {
        security::PrincipalId sid;
        member = GetWellKnownPrincipalSid(kind, sid);
        if (Succeeded(member)) member = isMember(sid);
        if (member == sOk) break;
    }
    return member;
}

bool ProcessHasWellKnownSid(std::uint32_t processId, security::WellKnownPrincipal kind) {
    security::PrincipalId sid;
    AccessToken token;
    return Succeeded(GetWellKnownPrincipalSid(kind, sid)) &&
           Succeeded(OpenProcessTokenById(processId, token)) && IsTokenMemberOf(sid, token) == sOk;
}

winapi::TOKEN_ELEVATION_TYPE GetTokenElevationType(const AccessToken& token) {
    winapi::TOKEN_ELEVATION_TYPE type{};
    if (Failed(ReadValue(token.get(), winapi::TokenElevationType, type)))
        ThrowLastError("Failed to get elevation type");
    return type;
}

bool IsAdministratorsMember(const AccessToken& token) {
    security::PrincipalId administrators;
    Check(GetWellKnownPrincipalSid(security::WellKnownPrincipal::Administrators, administrators));
    const result_t member = IsTokenMemberOf(administrators, token);
    if (Failed(member)) ThrowLastError("Failed to get token information");
    return member == sOk;
}

bool DuplicateMaximumAllowedToken(ITracer* tracer, const AccessToken& token, AccessToken& duplicate) {
    Check(!duplicate);
    winapi::HANDLE made{};
    if (!winapi::DuplicateTokenEx(token.get(), winapi::MAXIMUM_ALLOWED, nullptr,
                                  winapi::SecurityImpersonation, winapi::TokenPrimary, &made)) {
        const winapi::DWORD error = winapi::GetLastError();
        TUVA_TRACE(tracer, 500) << "Failed to duplicate maximum allowed token, error = 0x" << trace::hex
                                << error;
        return false;
    }
    duplicate = AccessToken(made);
    return true;
}

bool GetAdministratorToken(ITracer* tracer, const AccessToken& token, AccessToken& administrator) {
    switch (GetTokenElevationType(token)) {
        case winapi::TokenElevationTypeDefault:
            return IsAdministratorsMember(token) &&
                   DuplicateMaximumAllowedToken(tracer, token, administrator);
        case winapi::TokenElevationTypeFull:
            return DuplicateMaximumAllowedToken(tracer, token, administrator);
        case winapi::TokenElevationTypeLimited: {
            winapi::TOKEN_LINKED_TOKEN linked{};
            if (Failed(ReadValue(token.get(), winapi::TokenLinkedToken, linked)))
                ThrowLastError("Failed to get linked token");
            return DuplicateMaximumAllowedToken(tracer, AccessToken(linked.LinkedToken), administrator);
        }
    }
    return false;
}

RevertToSelfScope::RevertToSelfScope() {
    const result_t opened = OpenCurrentThreadToken(caller_);
    if (opened == eNotFound) return;
    Check(opened);
    if (!winapi::RevertToSelf()) Check(ResultCodeFromLastError());
}

RevertToSelfScope::~RevertToSelfScope() {
    if (caller_ && !winapi::ImpersonateLoggedOnUser(caller_.get())) std::terminate();
}

ImpersonationScope::ImpersonationScope(const AccessToken& token) {
    if (!winapi::ImpersonateLoggedOnUser(token.get())) Check(ResultCodeFromLastError());
}

ImpersonationScope::~ImpersonationScope() {
    if (!winapi::RevertToSelf()) std::terminate();
}

}  // namespace tuva::windows
