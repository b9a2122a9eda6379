// The certificate stores of the machine. A store is a registry key:
// HKLM\SOFTWARE\Microsoft\SystemCertificates holds those of the machine; the value "LocalizedName" is the
// name that people see.
#pragma once

#include "winapi/types.h"

namespace winapi {

enum class HCERTSTORE : std::uintptr_t {};

inline constexpr DWORD CRYPT_E_NOT_FOUND = 0x80092004;

inline constexpr DWORD CERT_SYSTEM_STORE_LOCAL_MACHINE = 0x20000;
inline constexpr DWORD CERT_SYSTEM_STORE_CURRENT_USER_GROUP_POLICY = 0x70000;
inline constexpr DWORD CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE = 0x90000;
inline constexpr DWORD CERT_SYSTEM_STORE_RELOCATE_FLAG = 0x80000000;

// The name is UTF-16. Answering false ends the listing.
using CertSystemStoreCallback = BOOL(const void* store, DWORD flags, void* info, void* reserved,
                                     void* argument);
BOOL CertEnumSystemStore(DWORD flags, void* locationParameter, void* argument,
                         CertSystemStoreCallback* callback);

inline constexpr std::uintptr_t CERT_STORE_PROV_SYSTEM_W = 10;
inline constexpr DWORD CERT_STORE_SET_LOCALIZED_NAME_FLAG = 0x2;
inline constexpr DWORD CERT_STORE_READONLY_FLAG = 0x8000;
inline constexpr DWORD CERT_STORE_LOCALIZED_NAME_PROP_ID = 0x1000;

// For a system store the parameter is its name, and the flags hold its location.
HCERTSTORE CertOpenStore(std::uintptr_t provider, DWORD encoding, std::uintptr_t cryptoProvider, DWORD flags,
                         const void* parameter);
BOOL CertCloseStore(HCERTSTORE store, DWORD flags);
// The size counts bytes, with the terminator.
BOOL CertGetStoreProperty(HCERTSTORE store, DWORD property, void* data, DWORD* size);

}  // namespace winapi
