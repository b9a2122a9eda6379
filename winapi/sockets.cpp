// Host names and sockets. Linux functions only parse and print addresses here.
#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>
#include <utility>

#include "addresses.h"
#include "kernel.h"
#include "winapi/network.h"

namespace winapi {
namespace {

using Endpoint = Network::Endpoint;

constexpr std::chrono::seconds kConnectTimeout{21};

std::string Print(int family, const void* address) {
    char text[INET6_ADDRSTRLEN] = "";
    if (family == kAfInet || family == kAfInet6)
        ::inet_ntop(family == kAfInet ? AF_INET : AF_INET6, address, text, sizeof(text));
    return text;
}

std::string Lowered(std::string_view name) {
    std::string lowered(name);
    for (char& c : lowered)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lowered;
}

struct FoundAddress : addrinfo {
    sockaddr_storage address;
};

struct Socket final : Object {
    std::string Describe() const override { return "Socket"; }

    int family = 0;
    bool blocks = true;
    std::optional<Endpoint> peer;  // `std::nullopt` before `connect`
    Ticks100ns givesUp{};          // uptime at which connecting to a silent peer fails

    bool IsConnected() const { return peer == Endpoint::Accepts; }
    bool HasFailed() const {
        return peer == Endpoint::Refuses || (peer == Endpoint::Silent && Parts().clock.Uptime() >= givesUp);
    }
};

Opened<Socket> Find(SOCKET socket) {
    return Parts().handles.Find<Socket>(socket);
}

void Pause(std::optional<Ticks100ns> time) {
    std::unique_lock lock(Parts().scheduler.mutex());
    Parts().scheduler.WaitUntil(lock, time, [] { return false; });
}

std::span<const SOCKET> Members(const fd_set* set) {
    return set ? std::span(set->fd_array, set->fd_count) : std::span<const SOCKET>();
}

// Returns the number of remaining sockets.
int KeepIf(fd_set* set, bool (*stays)(SOCKET)) {
    if (!set) return 0;
    const auto* const end = std::remove_if(set->fd_array, set->fd_array + set->fd_count, std::not_fn(stays));
    return static_cast<int>(set->fd_count = static_cast<UINT>(end - set->fd_array));
}

}  // namespace

std::optional<sockaddr_storage> ParseAddress(const std::string& text, WORD port) {
    const BYTE high = port >> 8, low = port & 0xFF;
    sockaddr_storage address{};
    if (sockaddr_in v4{kAfInet, {high, low}}; ::inet_pton(AF_INET, text.c_str(), v4.sin_addr) == 1)
        return address.v4 = v4, address;
    if (sockaddr_in6 v6{kAfInet6, {high, low}}; ::inet_pton(AF_INET6, text.c_str(), v6.sin6_addr) == 1)
        return address.v6 = v6, address;
    return std::nullopt;
}

void HostNames::Set(std::string_view name, std::vector<std::string> addresses) {
    std::scoped_lock lock(mutex_);
    names_[Lowered(name)] = std::move(addresses);
}

std::vector<std::string> HostNames::Resolve(std::string_view name) const {
    if (ParseAddress(std::string(name))) return {std::string(name)};
    const std::string lowered = Lowered(name);
    std::scoped_lock lock(mutex_);
    if (const auto known = names_.find(lowered); known != names_.end()) return known->second;
    for (const auto& [known, addresses] : names_)
        if (known.starts_with("*.") && lowered.ends_with(known.substr(1))) return addresses;
    return {};
}

int WSAStartup(WORD version, WSADATA* data) {
    if (const DWORD error = Enter(__func__)) return static_cast<int>(error);
    data->wVersion = version;
    return 0;
}

int WSACleanup() {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error, SOCKET_ERROR);
    return 0;
}

int WSAGetLastError() {
    return static_cast<int>(GetLastError());
}

int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** found) {
    *found = nullptr;
    if (const DWORD error = Enter(__func__, ToUtf16(node))) return Fail(error, static_cast<int>(error));
    constexpr int kNoSuchService = 10109;
    WORD port = 0;
    if (service) {
        const char* const end = service + std::strlen(service);
        const auto [last, error] = std::from_chars(service, end, port);
        if (error != std::errc() || last != end) return Fail(kNoSuchService, kNoSuchService);
    }
    addrinfo** next = found;
    for (const std::string& text : Parts().network.hosts().Resolve(node)) {
        const auto address = ParseAddress(text, port);
        if (!address || (hints && hints->ai_family != kAfUnspec && hints->ai_family != address->family()))
            continue;
        const std::size_t size = address->family() == kAfInet ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        auto* const entry = new FoundAddress{{address->family(), kSockStream, size}, *address};
        entry->ai_addr = &entry->address;
        *std::exchange(next, &entry->ai_next) = entry;
    }
    return *found ? 0 : Fail(WSAHOST_NOT_FOUND, WSAHOST_NOT_FOUND);
}

void freeaddrinfo(addrinfo* found) {
    while (found) delete static_cast<FoundAddress*>(std::exchange(found, found->ai_next));
}

const char* inet_ntop(int family, const void* address, char* buffer, std::size_t size) {
    const std::string text = Print(family, address);
    if (text.empty()) return Fail<const char*>(WSAEAFNOSUPPORT);
    if (text.size() >= size) return Fail<const char*>(ERROR_INVALID_PARAMETER);
    return std::strcpy(buffer, text.c_str());
}

SOCKET socket(int family, int, int) {
    if (const DWORD error = Enter(__func__)) return Fail(error, INVALID_SOCKET);
    if (family != kAfInet && family != kAfInet6) return Fail(WSAEAFNOSUPPORT, INVALID_SOCKET);
    auto made = std::make_shared<Socket>();
    made->family = family;
    return Parts().handles.Add<SOCKET>(std::move(made), 0, __func__);
}

int ioctlsocket(SOCKET handle, DWORD command, ULONG* argument) {
    if (const DWORD error = Enter(__func__)) return Fail(error, SOCKET_ERROR);
    const auto socket = Find(handle);
    if (!socket) return Fail(WSAENOTSOCK, SOCKET_ERROR);
    if (command != kFionbio) return Fail(ERROR_NOT_SUPPORTED, SOCKET_ERROR);
    socket->blocks = *argument == 0;
    return 0;
}

int connect(SOCKET handle, const sockaddr_storage* address, int size) {
    if (const DWORD error = Enter(__func__)) return Fail(error, SOCKET_ERROR);
    const auto socket = Find(handle);
    if (!socket) return Fail(WSAENOTSOCK, SOCKET_ERROR);
    if (address->family() != socket->family) return Fail(WSAEAFNOSUPPORT, SOCKET_ERROR);
    const bool v4 = socket->family == kAfInet;
    if (std::cmp_less(size, v4 ? sizeof(sockaddr_in) : sizeof(sockaddr_in6)))
        return Fail(WSAEFAULT, SOCKET_ERROR);

    const BYTE* const port = v4 ? address->v4.sin_port : address->v6.sin6_port;
    socket->givesUp = Parts().clock.Uptime() + kConnectTimeout;
    socket->peer =
        Parts().network.Connect(Print(socket->family, v4 ? address->v4.sin_addr : address->v6.sin6_addr),
                                static_cast<WORD>(port[0] << 8 | port[1]));
    if (!socket->blocks) return Fail(WSAEWOULDBLOCK, SOCKET_ERROR);
    if (socket->IsConnected()) return 0;
    if (socket->peer == Endpoint::Refuses) return Fail(WSAECONNREFUSED, SOCKET_ERROR);
    Pause(kConnectTimeout);
    return Fail(WSAETIMEDOUT, SOCKET_ERROR);
}

int closesocket(SOCKET socket) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error, SOCKET_ERROR);
    return CloseAs<Socket>(socket) ? 0 : Fail(WSAENOTSOCK, SOCKET_ERROR);
}

void FdSet(SOCKET socket, fd_set* set) {
    if (!FdIsSet(socket, set) && set->fd_count < std::size(set->fd_array))
        set->fd_array[set->fd_count++] = socket;
}

bool FdIsSet(SOCKET socket, const fd_set* set) {
    return std::ranges::count(Members(set), socket) != 0;
}

int select(int, fd_set* readable, fd_set* writable, fd_set* failed, const timeval* timeout) {
    if (const DWORD error = Enter(__func__)) return Fail(error, SOCKET_ERROR);
    for (const fd_set* set : {readable, writable, failed})
        if (!std::ranges::all_of(Members(set), [](SOCKET socket) { return bool(Find(socket)); }))
            return Fail(WSAENOTSOCK, SOCKET_ERROR);
    const auto connected = [](SOCKET socket) { return Find(socket)->IsConnected(); };
    const auto hasFailed = [](SOCKET socket) { return Find(socket)->HasFailed(); };

    // Only time can change the state of a socket.
    if (std::ranges::none_of(Members(writable), connected) &&
        std::ranges::none_of(Members(failed), hasFailed)) {
        std::optional<Ticks100ns> wait;
        if (timeout)
            wait = std::chrono::seconds(timeout->tv_sec) + std::chrono::microseconds(timeout->tv_usec);
        for (const SOCKET handle : Members(failed)) {
            const auto socket = Find(handle);
            if (socket->peer == Endpoint::Silent)
                wait = std::min(wait.value_or(kConnectTimeout), socket->givesUp - Parts().clock.Uptime());
        }
        Pause(wait);
    }
    return KeepIf(readable, [](SOCKET) { return false; }) + KeepIf(writable, connected) +
           KeepIf(failed, hasFailed);
}

}  // namespace winapi
