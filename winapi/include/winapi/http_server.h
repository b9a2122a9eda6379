// Reserves URLs for listeners. The functions return the error code.
#pragma once

#include <map>
#include <string>

#include "winapi/types.h"

namespace winapi {

struct HTTPAPI_VERSION {
    WORD HttpApiMajorVersion, HttpApiMinorVersion;
};
inline constexpr HTTPAPI_VERSION HTTPAPI_VERSION_1{1, 0};
inline constexpr ULONG HTTP_INITIALIZE_CONFIG = 2;

// Reservations can be changed only between these two calls, which can be nested.
ULONG HttpInitialize(HTTPAPI_VERSION version, ULONG flags, void* reserved);
ULONG HttpTerminate(ULONG flags, void* reserved);

inline constexpr int HttpServiceConfigUrlAclInfo = 2;
struct HTTP_SERVICE_CONFIG_URLACL_SET {
    const WCHAR* pUrlPrefix;
    const WCHAR* pStringSecurityDescriptor;
};

// Only for the system and administrators.
ULONG HttpSetServiceConfiguration(HANDLE service, int kind, const void* record, ULONG size, void* overlapped);
ULONG HttpDeleteServiceConfiguration(HANDLE service, int kind, const void* record, ULONG size,
                                     void* overlapped);

// Returns the current machine's security descriptors by reserved URL.
std::map<std::u16string, std::u16string> UrlReservations();

}  // namespace winapi
