/*
 * Decides whether the Internet is reachable by opening TCP connections, without sending any data.
 * The targets are the proxy, if the settings name one, or else the configured URLs in turn. Each
 * host is resolved to address texts, these become socket addresses, and the first one that accepts
 * a connection ends the search with success. The stop event is polled between these steps and
 * while a connection is pending. The only state that changes after construction is a flag which
 * the system's interface callback clears, so that the next name resolution refreshes the DNS
 * server list.
 */
#include "internet_probe.h"

#include <deque>

#include "tuva/expect.h"
#include "tuva/host/network.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/url.h"

namespace bl::network {
namespace {

using tuva::result_t;
using tuva::string8_t;
using winapi::sockaddr_storage;

constexpr winapi::WORD kWinsockVersion = 0x0101;
// Longest single wait in select, and so the longest delay before a pending connection notices the
// stop event.
constexpr winapi::timeval kTerminateCheckPeriod{.tv_sec = 1};

// The host is a view, so the text behind it must outlive the target.
struct PingTarget {
    std::string_view host;
    std::uint32_t port;
};

std::optional<PingTarget> ParsePingUrl(std::string_view url) try {
    const tuva::network::UrlParts parts = tuva::network::SplitUrl(url);
    std::string_view host = parts.host;
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);  // resolvers reject the brackets
    if (host.empty()) return std::nullopt;
    if (parts.port.empty()) return {{host, tuva::text::EqualsIgnoreCase(parts.scheme, "https") ? 443u : 80u}};
    return {{host, tuva::text::LeadingNumber<std::uint32_t>(tuva::text::Cast<tuva::string16_t>(parts.port))}};
} catch (const tuva::network::UrlSyntaxError&) {
    return std::nullopt;
}

std::string Print(const sockaddr_storage& address) {
    // Room for the longest IPv6 text, 45 characters, and the terminating null. It starts empty, so
    // an address that can't be printed gives an empty string.
    char text[46] = "";
    winapi::inet_ntop(address.family(),
                      address.family() == winapi::kAfInet ? address.v4.sin_addr : address.v6.sin6_addr, text,
                      sizeof(text));
    return text;
}

}  // namespace

// The settings are fetched before Winsock is started, so an exception from that leaves nothing to
// undo. The locator and the event are kept by reference and must outlive the probe.
InternetProbe::InternetProbe(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                             const tuva::windows::Event& terminate)
    : locator_(locator),
      tracer_(tracer),
      terminate_(terminate),
      settings_(tuva::Get<INetDetectSettings>(locator)) {
    winapi::WSADATA data;
    winapi::WSAStartup(kWinsockVersion, &data);
    // Covers IPv4 and IPv6. FALSE means no initial callback: only later changes mark the DNS list
    // as stale.
    winapi::NotifyIpInterfaceChange(winapi::kAfUnspec, OnIpInterfaceChange, this, winapi::FALSE,
                                    &interfaceChanges_);
}

InternetProbe::~InternetProbe() {
    // Must come first: it waits for a running callback, which still uses this object.
    winapi::CancelMibChangeNotify2(interfaceChanges_);
    winapi::WSACleanup();
}

// Runs on a system thread, so it only clears a flag; the refresh itself is left to the next
// ResolveHostByDnsClient. Changed parameters of an existing interface are ignored.
void InternetProbe::OnIpInterfaceChange(void* probe, winapi::MIB_IPINTERFACE_ROW*,
                                        winapi::MIB_NOTIFICATION_TYPE type) {
    if (type != winapi::MibAddInstance && type != winapi::MibDeleteInstance) return;
    auto& self = *static_cast<InternetProbe*>(probe);
    TUVA_TRACE(self.tracer_, 700) << "Network interfaces list changed. DNS servers list will be updated.";
    self.dnsListIsFresh_ = false;
}

// Without any URL there is nothing to test against, and the connection counts as available. If a
// proxy is found, its answer is final and the URLs aren't tried.
bool InternetProbe::PingServers() {
    TUVA_TRACE(tracer_, 700) << "Trying to ping servers";
    tuva::vector_t<string8_t> urls;
    settings_->GetPingUrls(urls);
    std::erase(urls, "");
    if (urls.empty()) {
        TUVA_TRACE(tracer_, 300) << "No servers to ping";
        return true;
    }

    // The proxy is looked up for the first URL only. An empty address afterwards means that there
    // is none, so the call's result isn't needed.
    ProxyQuery proxy{.target = urls.front()};
    settings_->GetProxy(proxy);
    if (!proxy.address.empty()) {
        TUVA_TRACE(tracer_, 700) << "Pinging proxy addr: " << proxy.address << ", port: " << proxy.port;
        return PingAddress(proxy.address, proxy.port);
    }

    TUVA_TRACE(tracer_, 700) << "Getting proxy failed for " << urls.front();
    for (const string8_t& url : urls) {
        // PingAddress returns false both for a failure and for a stop, so without this check a
        // stop would still lead to resolving the remaining hosts.
        if (IsTerminated()) {
            TUVA_TRACE(tracer_, 700) << "Finish command received";
            return false;
        }
        const auto target = ParsePingUrl(url);
        if (!target) TUVA_TRACE(tracer_, 300) << "Can't extract address from " << url;
        if (target && PingAddress(target->host, target->port)) return true;
    }
    return false;
}

bool InternetProbe::PingAddress(std::string_view host, std::uint32_t port) {
    TUVA_TRACE(tracer_, 700) << "Ping address: \"" << host << "\", port: " << port;
    Addresses texts;
    if (Failed(TUVA_TRY(tracer_, ResolveIpAddress(host, texts)))) return false;

    std::deque<sockaddr_storage> addresses;  // IPv4 first
    for (const string8_t& text : texts) {
        sockaddr_storage address{};
        if (!MakeSocketAddress(text, port, address)) continue;
        // IPv4 goes to the front and IPv6 to the back, which also reverses the IPv4 addresses:
        // v4a, v6a, v4b becomes v4b, v4a, v6a.
        addresses.insert(address.family() == winapi::kAfInet6 ? addresses.end() : addresses.begin(), address);
    }
    for (const sockaddr_storage& address : addresses) {
        if (IsTerminated()) return false;
        if (!TryTcpConnect(address)) continue;
        TUVA_TRACE(tracer_, 700) << "Successful connection to \"" << host << "\" established";
        return true;
    }
    return false;
}

// --- Name resolution ----------------------------------------------------------------------------------

result_t InternetProbe::ResolveIpAddress(std::string_view host, Addresses& addresses) {
    if (Succeeded(ResolveHostByDnsClient(host, addresses))) return tuva::sOk;
    // Drops whatever the failed attempt may have left, so that the fallback starts with an empty
    // list.
    addresses.clear();
    return ResolveAddressUsingSystemResolver(host, addresses);
}

result_t InternetProbe::ResolveHostByDnsClient(std::string_view host, Addresses& addresses) {
    tuva::InterfacePtr<tuva::IHostResolver> resolver;
    if (const result_t found = TUVA_TRY(tracer_, GetInterfaceNoThrow(locator_, resolver)); Failed(found))
        return found;
    // The flag is set before the refresh, not after it, so that an interface change during the
    // refresh clears it again and isn't lost. A failed refresh clears it too, for another try at
    // the next call, but resolution still goes ahead.
    if (!dnsListIsFresh_.exchange(true) && Failed(TUVA_TRY(tracer_, resolver->RefreshDnsServersList())))
        dnsListIsFresh_ = false;
    return CheckResolved(resolver->ResolveHost(host, addresses), addresses);
}

result_t InternetProbe::ResolveAddressUsingSystemResolver(std::string_view host, Addresses& addresses) {
    tuva::InterfacePtr<tuva::ISystemHostResolver> resolver;
    if (const result_t found = TUVA_TRY(tracer_, GetInterfaceNoThrow(locator_, resolver)); Failed(found))
        return found;
    tuva::string16_t name;
    if (const result_t converted = tuva::text::Utf8ToUtf16(host, name); Failed(converted)) return converted;
    return CheckResolved(resolver->Resolve(name, addresses), addresses);
}

// Turns a success without addresses into an error, because ResolveIpAddress falls back to the
// system resolver only on failure.
result_t InternetProbe::CheckResolved(result_t result, const Addresses& addresses) const {
    if (Failed(result)) {
        TUVA_TRACE(tracer_, 300) << "Failed to ResolveHost: " << result;
        return result;
    }
    if (!addresses.empty()) return tuva::sOk;
    TUVA_TRACE(tracer_, 300) << "ResolveHost returned empty list";
    return tuva::eNotFound;
}

bool InternetProbe::MakeSocketAddress(const string8_t& text, std::uint32_t port,
                                      sockaddr_storage& address) const {
    TUVA_TRACE(tracer_, 800) << "Begin server name \"" << text << "\" resolve";
    const winapi::addrinfo hints{.ai_family = winapi::kAfUnspec, .ai_socktype = winapi::kSockStream};
    winapi::addrinfo* found = nullptr;
    // Lets the system parse the address text and fill in family and port together. Only the first
    // result is used.
    if (winapi::getaddrinfo(text.c_str(), tuva::ToString(port).c_str(), &hints, &found) != 0) {
        TUVA_TRACE(tracer_, 300) << "Server name \"" << text << "\" is not resolved";
        return false;
    }
    // The result belongs to getaddrinfo, so it is copied before it is freed, and never beyond the
    // size of the storage.
    std::memcpy(&address, found->ai_addr, std::min(found->ai_addrlen, sizeof(address)));
    winapi::freeaddrinfo(found);
    TUVA_TRACE(tracer_, 700) << "Server \"" << text << "\" has address " << Print(address);
    return true;
}

// --- Connections --------------------------------------------------------------------------------------

bool InternetProbe::TryTcpConnect(const sockaddr_storage& address) const {
    const winapi::SOCKET socket = winapi::socket(address.family(), winapi::kSockStream, 0);
    if (!tuva::Expect(tracer_, socket != winapi::INVALID_SOCKET, "sock != (SOCKET)(~0)")) return false;

    // A blocking socket would delay the stop.
    winapi::ULONG nonBlocking = 1;
    // On a non-blocking socket, connect normally fails with WSAEWOULDBLOCK, which only means that
    // the attempt is under way. Any other error ends it here.
    const bool begun = winapi::ioctlsocket(socket, winapi::kFionbio, &nonBlocking) == 0 &&
                       (winapi::connect(socket, &address, sizeof(address)) == 0 ||
                        winapi::WSAGetLastError() == winapi::WSAEWOULDBLOCK);
    const bool connected = begun && WaitForConnect(socket);
    // The handshake was the whole test, so the socket is closed even after a success.
    winapi::closesocket(socket);
    if (!connected) TUVA_TRACE(tracer_, 300) << "TCP connection failed to " << Print(address);
    return connected;
}

// The system ends attempts that get no response.
bool InternetProbe::WaitForConnect(winapi::SOCKET socket) const {
    for (;;) {
        winapi::fd_set readable, writable, failed;
        // select overwrites the sets, so they are filled again in each round. Winsock reports a
        // failed connection attempt in the third set; without it, a refusal would look like a
        // timeout.
        for (winapi::fd_set* set : {&readable, &writable, &failed}) FdSet(socket, set);
        const int ready = winapi::select(0, &readable, &writable, &failed, &kTerminateCheckPeriod);
        if (IsTerminated()) {
            TUVA_TRACE(tracer_, 700) << "Terminate event signaled";
            return false;
        }
        // 0 is a timeout and leads to another round. A negative value is an error, and a socket
        // that is only in the failed set wasn't connected; both return false.
        if (ready != 0) return ready > 0 && (FdIsSet(socket, &readable) || FdIsSet(socket, &writable));
    }
}

}  // namespace bl::network
