// Smart card logons, and converting SIDs from text.
#pragma once

#include "winapi/security.h"

namespace winapi {

inline constexpr DWORD ERROR_NO_SUCH_PACKAGE = 1364;
inline constexpr DWORD ERROR_LOGON_TYPE_NOT_GRANTED = 1385;

// Accepts only "S-1-...". Callers free the SID with LocalFree.
BOOL ConvertStringSidToSidW(const WCHAR* text, PSID* sid);

struct LSA_STRING {
    WORD Length;
    WORD MaximumLength;
    const char* Buffer;
};
struct TOKEN_SOURCE {
    char SourceName[8];
    LUID SourceIdentifier;
};
struct QUOTA_LIMITS {
    std::size_t PagedPoolLimit, NonPagedPoolLimit, MinimumWorkingSetSize, MaximumWorkingSetSize,
        PagefileLimit;
    std::int64_t TimeLimit;
};
enum SECURITY_LOGON_TYPE : std::int32_t { Interactive = 2, RemoteInteractive = 10 };

BOOL AllocateLocallyUniqueId(LUID* id);

NTSTATUS LsaRegisterLogonProcess(const LSA_STRING* name, HANDLE* lsa, ULONG* mode);
NTSTATUS LsaDeregisterLogonProcess(HANDLE lsa);
NTSTATUS LsaLookupAuthenticationPackage(HANDLE lsa, const LSA_STRING* name, ULONG* package);  // only Kerberos
// Logs on with one of the machine's smart cards. `record` describes a certificate logon in the 32-bit layout,
// with offsets instead of addresses. Callers free the profile with LsaFreeReturnBuffer.
NTSTATUS LsaLogonUser(HANDLE lsa, const LSA_STRING* origin, SECURITY_LOGON_TYPE type, ULONG package,
                      const void* record, ULONG recordSize, const TOKEN_GROUPS* extraGroups,
                      const TOKEN_SOURCE* source, void** profile, ULONG* profileSize, LUID* logonId,
                      HANDLE* token, QUOTA_LIMITS* quotas, NTSTATUS* subStatus);
NTSTATUS LsaFreeReturnBuffer(void* buffer);

}  // namespace winapi
