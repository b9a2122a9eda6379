// Host names, sockets, adapters, dial-up connections and the network list manager.
//
// Windows names that are macros in Linux have other names here, such as kAfInet for AF_INET and FdSet for
// FD_SET.
#pragma once

#include "winapi/com.h"

namespace winapi {

// --- Names and addresses ------------------------------------------------------------------------------

inline constexpr int WSAEFAULT = 10014;
inline constexpr int WSAEWOULDBLOCK = 10035;
inline constexpr int WSAENOTSOCK = 10038;
inline constexpr int WSAEAFNOSUPPORT = 10047;
inline constexpr int WSAETIMEDOUT = 10060;
inline constexpr int WSAECONNREFUSED = 10061;
inline constexpr int WSAHOST_NOT_FOUND = 11001;

struct WSADATA {
    WORD wVersion;
};
int WSAStartup(WORD version, WSADATA* data);
int WSACleanup();
int WSAGetLastError();

inline constexpr int kAfUnspec = 0, kAfInet = 2, kAfInet6 = 23;
inline constexpr int kSockStream = 1;

struct sockaddr_in {
    WORD sin_family;
    BYTE sin_port[2];  // high byte first
    BYTE sin_addr[4];
    BYTE sin_zero[8];
};
struct sockaddr_in6 {
    WORD sin6_family;
    BYTE sin6_port[2];
    ULONG sin6_flowinfo;
    BYTE sin6_addr[16];
    ULONG sin6_scope_id;
};
union sockaddr_storage {
    BYTE bytes[128];
    sockaddr_in v4;
    sockaddr_in6 v6;

    int family() const { return v4.sin_family; }
};

struct addrinfo {
    int ai_family;
    int ai_socktype;
    std::size_t ai_addrlen;
    const sockaddr_storage* ai_addr;
    addrinfo* ai_next;
};
// `service` is a decimal port. Returns 0 or the error code.
int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** found);
void freeaddrinfo(addrinfo* found);
// `address` points to a sin_addr or a sin6_addr.
const char* inet_ntop(int family, const void* address, char* buffer, std::size_t size);

// --- Sockets ------------------------------------------------------------------------------------------

enum class SOCKET : std::uintptr_t {};
inline constexpr SOCKET INVALID_SOCKET{~std::uintptr_t{0}};
inline constexpr int SOCKET_ERROR = -1;
inline constexpr DWORD kFionbio = 0x8004667E;

SOCKET socket(int family, int type, int protocol);
int ioctlsocket(SOCKET socket, DWORD command, ULONG* argument);
int connect(SOCKET socket, const sockaddr_storage* address, int size);
int closesocket(SOCKET socket);

struct fd_set {
    UINT fd_count = 0;
    SOCKET fd_array[64]{};
};
void FdSet(SOCKET socket, fd_set* set);
bool FdIsSet(SOCKET socket, const fd_set* set);

struct timeval {
    LONG tv_sec;
    LONG tv_usec;
};
// Peers never send data, so no socket is ever readable.
int select(int ignored, fd_set* readable, fd_set* writable, fd_set* failed, const timeval* timeout);

// --- Adapters -----------------------------------------------------------------------------------------

enum MIB_NOTIFICATION_TYPE : std::int32_t {
    MibParameterNotification = 0,
    MibAddInstance = 1,
    MibDeleteInstance = 2,
};
struct MIB_IPINTERFACE_ROW {
    ULONG InterfaceIndex;
};
using PIPINTERFACE_CHANGE_CALLBACK = void (*)(void* context, MIB_IPINTERFACE_ROW* row,
                                              MIB_NOTIFICATION_TYPE type);
// Never sends an initial notification.
DWORD NotifyIpInterfaceChange(int family, PIPINTERFACE_CHANGE_CALLBACK callback, void* context,
                              BYTE initialNotification, HANDLE* notification);
// Waits for a running callback, so don't call it from one.
DWORD CancelMibChangeNotify2(HANDLE notification);

struct SOCKET_ADDRESS {
    const sockaddr_storage* lpSockaddr;  // null: no address
};
// For unicast, gateway and DNS addresses.
struct IP_ADAPTER_ADDRESS {
    const IP_ADAPTER_ADDRESS* Next;
    SOCKET_ADDRESS Address;
};
struct IP_ADAPTER_ADDRESSES {
    const IP_ADAPTER_ADDRESSES* Next;
    const char* AdapterName;  // GUID in braces
    const IP_ADAPTER_ADDRESS* FirstUnicastAddress;
    const IP_ADAPTER_ADDRESS* FirstDnsServerAddress;
    const IP_ADAPTER_ADDRESS* FirstGatewayAddress;  // only with GAA_FLAG_INCLUDE_GATEWAYS
    SOCKET_ADDRESS Dhcpv4Server;
    SOCKET_ADDRESS Dhcpv6Server;
};
inline constexpr ULONG GAA_FLAG_SKIP_ANYCAST = 0x02;
inline constexpr ULONG GAA_FLAG_SKIP_MULTICAST = 0x04;
inline constexpr ULONG GAA_FLAG_INCLUDE_PREFIX = 0x10;
inline constexpr ULONG GAA_FLAG_INCLUDE_GATEWAYS = 0x80;
inline constexpr ULONG ERROR_NO_DATA = 232;
// Lists addresses of both families. All pointers point into the buffer. If it is too small, returns
// ERROR_BUFFER_OVERFLOW and the size.
ULONG GetAdaptersAddresses(ULONG family, ULONG flags, void* reserved, IP_ADAPTER_ADDRESSES* adapters,
                           ULONG* size);

struct MIB_IPADDRROW {
    DWORD dwAddr;  // in network byte order
    DWORD dwMask;
};
struct MIB_IPADDRTABLE {
    DWORD dwNumEntries;
    MIB_IPADDRROW table[];
};
// Never sorts. If the buffer is too small, returns ERROR_INSUFFICIENT_BUFFER and the size.
DWORD GetIpAddrTable(MIB_IPADDRTABLE* table, ULONG* size, BOOL sorted);

// --- Dial-up connections ------------------------------------------------------------------------------

inline constexpr DWORD ERROR_BUFFER_TOO_SMALL = 603;
inline constexpr DWORD RASCS_Connected = 0x2000;

enum class HRASCONN : std::uintptr_t {};
struct RASCONNW {
    DWORD dwSize = sizeof(RASCONNW);
    HRASCONN hrasconn{};
};
struct RASCONNSTATUSW {
    DWORD dwSize = sizeof(RASCONNSTATUSW);
    DWORD rasconnstate = 0;
};
DWORD RasEnumConnectionsW(RASCONNW* connections, DWORD* bytes, DWORD* count);
DWORD RasGetConnectStatusW(HRASCONN connection, RASCONNSTATUSW* status);

// --- The network list manager -------------------------------------------------------------------------

inline constexpr DWORD NLM_CONNECTIVITY_DISCONNECTED = 0;
inline constexpr DWORD NLM_CONNECTIVITY_IPV4_LOCALNETWORK = 0x20;
inline constexpr DWORD NLM_CONNECTIVITY_IPV4_INTERNET = 0x40;
inline constexpr DWORD NLM_CONNECTIVITY_IPV6_INTERNET = 0x400;

inline constexpr DWORD CLSCTX_ALL = 0x17;
inline constexpr GUID CLSID_NetworkListManager{
    0xDCB00C01, 0x570F, 0x4A9B, {0x8D, 0x69, 0x19, 0x9F, 0xDB, 0xA5, 0x72, 0x3B}};

struct INetworkListManager : IUnknown {
    static constexpr GUID kIid{0xDCB00000, 0x570F, 0x4A9B, {0x8D, 0x69, 0x19, 0x9F, 0xDB, 0xA5, 0x72, 0x3B}};
    virtual HRESULT GetConnectivity(DWORD* connectivity) = 0;
};
struct INetworkListManagerEvents : IUnknown {
    static constexpr GUID kIid{0xDCB00001, 0x570F, 0x4A9B, {0x8D, 0x69, 0x19, 0x9F, 0xDB, 0xA5, 0x72, 0x3B}};
    virtual HRESULT ConnectivityChanged(DWORD connectivity) = 0;
};
struct IConnectionPoint : IUnknown {
    static constexpr GUID kIid{0xB196B286, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};
    virtual HRESULT Advise(IUnknown* sink, DWORD* cookie) = 0;
    // Waits for a running call of the sink, so don't call it from one.
    virtual HRESULT Unadvise(DWORD cookie) = 0;
};
struct IConnectionPointContainer : IUnknown {
    static constexpr GUID kIid{0xB196B284, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};
    virtual HRESULT FindConnectionPoint(const GUID& events, IConnectionPoint** point) = 0;
};

}  // namespace winapi
