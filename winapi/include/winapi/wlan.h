// Wi-Fi adapters and their profiles. wlanapi.dll exports these functions, which return the error code.
#pragma once

#include "winapi/com.h"

namespace winapi {

inline constexpr DWORD ERROR_INVALID_STATE = 5023;
inline constexpr std::size_t WLAN_MAX_NAME_LENGTH = 256;

enum WLAN_INTERFACE_STATE : std::int32_t {
    wlan_interface_state_connected = 1,
    wlan_interface_state_disconnected = 4,
};
struct WLAN_INTERFACE_INFO {
    GUID InterfaceGuid;
    WCHAR strInterfaceDescription[WLAN_MAX_NAME_LENGTH];
    WLAN_INTERFACE_STATE isState;
};
struct WLAN_INTERFACE_INFO_LIST {
    DWORD dwNumberOfItems;
    DWORD dwIndex;
    WLAN_INTERFACE_INFO InterfaceInfo[];
};

enum WLAN_INTF_OPCODE : std::int32_t { wlan_intf_opcode_current_connection = 7 };
struct WLAN_CONNECTION_ATTRIBUTES {
    WLAN_INTERFACE_STATE isState;
    DWORD wlanConnectionMode;
    WCHAR strProfileName[WLAN_MAX_NAME_LENGTH];
    BYTE wlanAssociationAttributes[68];  // this and the next are always zero
    BYTE wlanSecurityAttributes[16];
};
static_assert(sizeof(WLAN_CONNECTION_ATTRIBUTES) == 604);

DWORD WlanOpenHandle(DWORD version, void* reserved, DWORD* negotiatedVersion, HANDLE* client);
DWORD WlanCloseHandle(HANDLE client, void* reserved);

// Frees the results of the next three functions. Callers may change them first.
void WlanFreeMemory(void* memory);
DWORD WlanEnumInterfaces(HANDLE client, void* reserved, WLAN_INTERFACE_INFO_LIST** interfaces);
// Returns ERROR_INVALID_STATE if the adapter isn't connected.
DWORD WlanQueryInterface(HANDLE client, const GUID* adapter, WLAN_INTF_OPCODE code, void* reserved,
                         DWORD* size, void** data, void* valueType);
// The profile's key is never in plain text.
DWORD WlanGetProfile(HANDLE client, const GUID* adapter, const WCHAR* name, void* reserved, WCHAR** xml,
                     DWORD* flags, DWORD* grantedAccess);

}  // namespace winapi
