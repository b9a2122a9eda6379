// Checks the Internet connection by connecting to the vendor's sites, or to the proxy.
#pragma once

#include <atomic>

#include "bl/network/net_detect.h"
#include "tuva/service_locator.h"
#include "tuva/windows/sync.h"
#include "winapi/network.h"

namespace bl::network {

// Thread-safe. `terminate` ends connection attempts within a second, but not name resolution or proxy
// detection.
class InternetProbe {
public:
    // Throws without INetDetectSettings.
    InternetProbe(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                  const tuva::windows::Event& terminate);
    ~InternetProbe();
    // Not copyable, because the system holds a pointer to this object for its callback.
    InternetProbe(const InternetProbe&) = delete;
    InternetProbe& operator=(const InternetProbe&) = delete;

    INetDetectSettings& settings() const { return *settings_; }

    // False can also mean that the probe was stopped, so callers must check the stop event before
    // they rely on it.
    bool PingServers();

private:
    using Addresses = tuva::vector_t<tuva::string8_t>;

    static void OnIpInterfaceChange(void* probe, winapi::MIB_IPINTERFACE_ROW*,
                                    winapi::MIB_NOTIFICATION_TYPE type);

    bool PingAddress(std::string_view host, std::uint32_t port);
    tuva::result_t ResolveIpAddress(std::string_view host, Addresses& addresses);
    tuva::result_t ResolveHostByDnsClient(std::string_view host, Addresses& addresses);
    tuva::result_t ResolveAddressUsingSystemResolver(std::string_view host, Addresses& addresses);
    tuva::result_t CheckResolved(tuva::result_t result, const Addresses& addresses) const;
    bool MakeSocketAddress(const tuva::string8_t& text, std::uint32_t port,
                           winapi::sockaddr_storage& address) const;
    bool TryTcpConnect(const winapi::sockaddr_storage& address) const;
    bool WaitForConnect(winapi::SOCKET socket) const;
    // A timeout of 0 polls the event without blocking.
    bool IsTerminated() const { return terminate_.Wait(0) == tuva::sOk; }

    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    // Not owned: the event must outlive the probe.
    const tuva::windows::Event& terminate_;
    const tuva::InterfacePtr<INetDetectSettings> settings_;
    // Atomic, because a system thread clears it while other threads resolve names. It starts as
    // true, so the DNS server list is refreshed only after the interfaces have changed.
    std::atomic<bool> dnsListIsFresh_ = true;
    // Registration for interface changes; the destructor must cancel it before the members go
    // away.
    winapi::HANDLE interfaceChanges_{};
};

}  // namespace bl::network
