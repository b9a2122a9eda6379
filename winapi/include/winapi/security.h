// Tokens, SIDs, access lists and accounts.
#pragma once

#include "winapi/types.h"

namespace winapi {

// --- SIDs ---------------------------------------------------------------------------------------------

using PSID = void*;

inline constexpr DWORD SECURITY_MAX_SID_SIZE = 68;

enum WELL_KNOWN_SID_TYPE : std::int32_t {
    WinWorldSid = 1,
    WinLocalSystemSid = 22,
    WinAccountAdministratorSid = 38,
    WinAccountGuestSid = 39,
};

BOOL CreateWellKnownSid(WELL_KNOWN_SID_TYPE type, const void* domainSid, PSID sid, DWORD* size);
BOOL EqualSid(const void* a, const void* b);
DWORD GetLengthSid(const void* sid);
// Callers free the text with LocalFree.
BOOL ConvertSidToStringSidW(const void* sid, WCHAR** text);
BOOL ConvertSidToStringSidA(const void* sid, char** text);

// --- Accounts -----------------------------------------------------------------------------------------

enum SID_NAME_USE : std::int32_t {
    SidTypeUser = 1,
    SidTypeDomain = 3,
    SidTypeAlias = 4,
    SidTypeWellKnownGroup = 5,
    SidTypeComputer = 9,
};

// For the computer's name, returns the SID that the SIDs of all its users begin with.
BOOL LookupAccountNameW(const WCHAR* system, const WCHAR* name, PSID sid, DWORD* sidSize, WCHAR* domain,
                        DWORD* domainSize, SID_NAME_USE* use);
BOOL LookupAccountSidW(const WCHAR* system, const void* sid, WCHAR* name, DWORD* nameSize, WCHAR* domain,
                       DWORD* domainSize, SID_NAME_USE* use);

enum class LSA_HANDLE : std::uintptr_t {};
enum POLICY_INFORMATION_CLASS : std::int32_t { PolicyAccountDomainInformation = 5 };
struct POLICY_ACCOUNT_DOMAIN_INFO {
    UNICODE_STRING DomainName;
    PSID DomainSid;
};

NTSTATUS LsaOpenPolicy(const UNICODE_STRING* system, const OBJECT_ATTRIBUTES* attributes, DWORD access,
                       LSA_HANDLE* policy);
NTSTATUS LsaQueryInformationPolicy(LSA_HANDLE policy, POLICY_INFORMATION_CLASS what, void** buffer);
NTSTATUS LsaFreeMemory(void* buffer);
NTSTATUS LsaClose(LSA_HANDLE policy);
ULONG LsaNtStatusToWinError(NTSTATUS status);

// --- Access lists and descriptors ---------------------------------------------------------------------

inline constexpr DWORD ACL_REVISION = 2;
inline constexpr DWORD SECURITY_DESCRIPTOR_REVISION = 1;
inline constexpr BYTE OBJECT_INHERIT_ACE = 1;
inline constexpr BYTE CONTAINER_INHERIT_ACE = 2;
inline constexpr WORD SE_DACL_PRESENT = 0x0004;
inline constexpr WORD SE_SACL_PRESENT = 0x0010;
inline constexpr WORD SE_DACL_PROTECTED = 0x1000;  // inherits no entries

// An entry takes 8 bytes plus the SID.
BOOL InitializeAcl(ACL* acl, DWORD size, DWORD revision);
BOOL AddAccessAllowedAce(ACL* acl, DWORD revision, DWORD mask, const void* sid);
BOOL AddAccessAllowedAceEx(ACL* acl, DWORD revision, DWORD flags, DWORD mask, const void* sid);
BOOL AddAccessDeniedAce(ACL* acl, DWORD revision, DWORD mask, const void* sid);
BOOL AddMandatoryAce(ACL* acl, DWORD revision, DWORD flags, DWORD policy, const void* label);

BOOL InitializeSecurityDescriptor(SECURITY_DESCRIPTOR* descriptor, DWORD revision);
BOOL SetSecurityDescriptorDacl(SECURITY_DESCRIPTOR* descriptor, BOOL present, ACL* acl, BOOL defaulted);
BOOL SetSecurityDescriptorSacl(SECURITY_DESCRIPTOR* descriptor, BOOL present, ACL* acl, BOOL defaulted);
// Supports only SE_DACL_PROTECTED.
BOOL SetSecurityDescriptorControl(SECURITY_DESCRIPTOR* descriptor, WORD changed, WORD set);

// --- Tokens -------------------------------------------------------------------------------------------

inline constexpr DWORD TOKEN_ASSIGN_PRIMARY = 0x01;
inline constexpr DWORD TOKEN_DUPLICATE = 0x02;
inline constexpr DWORD TOKEN_IMPERSONATE = 0x04;
inline constexpr DWORD TOKEN_QUERY = 0x08;
inline constexpr DWORD TOKEN_ADJUST_PRIVILEGES = 0x20;
inline constexpr DWORD TOKEN_ADJUST_SESSIONID = 0x100;
inline constexpr DWORD TOKEN_ALL_ACCESS = 0xF01FF;

enum TOKEN_TYPE : std::int32_t { TokenPrimary = 1, TokenImpersonation = 2 };
enum SECURITY_IMPERSONATION_LEVEL : std::int32_t { SecurityImpersonation = 2 };

BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token);
BOOL OpenThreadToken(HANDLE thread, DWORD access, BOOL openAsSelf, HANDLE* token);
BOOL DuplicateTokenEx(HANDLE token, DWORD access, const SECURITY_ATTRIBUTES* attributes,
                      SECURITY_IMPERSONATION_LEVEL level, TOKEN_TYPE type, HANDLE* duplicate);
BOOL ImpersonateLoggedOnUser(HANDLE token);
BOOL RevertToSelf();

inline constexpr DWORD LOGON32_LOGON_INTERACTIVE = 2;
inline constexpr DWORD LOGON32_PROVIDER_DEFAULT = 0;
// `domain` is ".", the computer's name, or null if `user` is "user@domain". Users with two tokens get the
// limited one.
BOOL LogonUserW(const WCHAR* user, const WCHAR* domain, const WCHAR* password, DWORD type, DWORD provider,
                HANDLE* token);

enum TOKEN_INFORMATION_CLASS : std::int32_t {
    TokenUser = 1,
    TokenGroups = 2,
    TokenSessionId = 12,
    TokenGroupsAndPrivileges = 13,
    TokenElevationType = 18,
    TokenLinkedToken = 19,
};
enum TOKEN_ELEVATION_TYPE : std::int32_t {
    TokenElevationTypeDefault = 1,
    TokenElevationTypeFull = 2,
    TokenElevationTypeLimited = 3,
};
struct LUID {
    DWORD LowPart;
    LONG HighPart;
};
struct LUID_AND_ATTRIBUTES {
    LUID Luid;
    DWORD Attributes;
};
struct SID_AND_ATTRIBUTES {
    PSID Sid;
    DWORD Attributes;
};
struct TOKEN_USER {
    SID_AND_ATTRIBUTES User;
};
struct TOKEN_GROUPS {
    DWORD GroupCount;
    SID_AND_ATTRIBUTES Groups[1];
};
struct TOKEN_GROUPS_AND_PRIVILEGES {
    DWORD SidCount;
    DWORD SidLength;
    SID_AND_ATTRIBUTES* Sids;
    DWORD RestrictedSidCount;
    DWORD RestrictedSidLength;
    SID_AND_ATTRIBUTES* RestrictedSids;
    DWORD PrivilegeCount;
    DWORD PrivilegeLength;
    LUID_AND_ATTRIBUTES* Privileges;
    LUID AuthenticationId;
};
struct TOKEN_LINKED_TOKEN {
    HANDLE LinkedToken;
};
// For TokenGroupsAndPrivileges, fills in only the groups.
BOOL GetTokenInformation(HANDLE token, TOKEN_INFORMATION_CLASS what, void* buffer, DWORD size, DWORD* needed);
// Supports only TokenSessionId of primary tokens.
BOOL SetTokenInformation(HANDLE token, TOKEN_INFORMATION_CLASS what, const void* value, DWORD size);

inline constexpr DWORD DISABLE_MAX_PRIVILEGE = 1;  // keeps only SeChangeNotifyPrivilege
// The lists must be empty. The new handle has the same access as the old one.
BOOL CreateRestrictedToken(HANDLE token, DWORD flags, DWORD disableCount, const SID_AND_ATTRIBUTES* disable,
                           DWORD deleteCount, const LUID_AND_ATTRIBUTES* privilegesToDelete,
                           DWORD restrictCount, const SID_AND_ATTRIBUTES* restrict, HANDLE* restricted);

inline constexpr DWORD SE_PRIVILEGE_ENABLED = 2;
inline constexpr ULONG SE_DEBUG_PRIVILEGE = 20;
struct TOKEN_PRIVILEGES {
    DWORD PrivilegeCount;
    LUID_AND_ATTRIBUTES Privileges[1];
};

BOOL LookupPrivilegeValueW(const WCHAR* system, const WCHAR* name, LUID* id);
// If the token lacks a privilege, succeeds but sets the last error to ERROR_NOT_ALL_ASSIGNED.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disableAll, const TOKEN_PRIVILEGES* wanted, DWORD size,
                           TOKEN_PRIVILEGES* previous, DWORD* needed);
NTSTATUS RtlAdjustPrivilege(ULONG privilege, BYTE enable, BYTE ofThread, BYTE* wasEnabled);

// --- Profiles -----------------------------------------------------------------------------------------

struct PROFILEINFOW {
    DWORD dwSize;
    DWORD dwFlags;
    const WCHAR* lpUserName;
    const WCHAR* lpProfilePath;
    const WCHAR* lpDefaultPath;
    const WCHAR* lpServerName;
    const WCHAR* lpPolicyPath;
    HANDLE hProfile;
};

// Keeps the user's registry keys loaded until UnloadUserProfile.
BOOL LoadUserProfileW(HANDLE token, PROFILEINFOW* profile);
BOOL UnloadUserProfile(HANDLE token, HANDLE profile);

}  // namespace winapi
