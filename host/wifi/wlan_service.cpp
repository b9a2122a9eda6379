#include "host/wifi/wlan_service.h"

#include "host/framework/call.h"
#include "host/process/host.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"
#include "winapi/machine/wlan.h"

namespace host {
namespace {

using namespace network_services;
using tuva::result_t;
using winapi::WlanAdapter;

winapi::Wlan& Wlan() {
    return winapi::Machine::Current().network().wlan();
}

WlanConnectionInfo Describe(const WlanAdapter& adapter, std::uint32_t flags) {
    constexpr struct {
        std::uint32_t authentication, cipher;
    } kAlgorithms[] = {{0, 0}, {0, 1}, {3, 2}, {5, 3}};  // indexed by WlanSecurity
    const auto& algorithms = kAlgorithms[static_cast<int>(adapter.security)];
    WlanConnectionInfo info{.flags = flags,
                            .bssidLength = static_cast<std::uint32_t>(adapter.bssid.size()),
                            .authAlgorithm = algorithms.authentication,
                            .cipherAlgorithm = algorithms.cipher,
                            .adapterId = adapter.id,
                            .connectionAttribute = adapter.signalQuality,
                            .profileName = tuva::string16_t(adapter.profileName)};
    info.ssidLength = static_cast<std::uint32_t>(adapter.ssid.copy(info.ssid.data(), info.ssid.size()));
    std::ranges::copy(adapter.bssid, info.bssid.begin());
    return info;
}

}  // namespace

WlanService::WlanService(Host& host) {
    tuva::Check(host.pools->CreateThreadPool({}, pool_));
    Wlan().OnChange([this](const WlanAdapter* before, const WlanAdapter* now) { OnChange(before, now); });
}

WlanService::~WlanService() {
    Wlan().OnChange(nullptr);
}

result_t WlanService::EnumerateConnections(WlanFilter filter, WlanConnections& connections) {
    if (limited_) return tuva::eProhibited;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        WlanConnections found;
        for (const WlanAdapter& adapter : Wlan().adapters()) {
            if (adapter.connected) {
                found.push_back(Describe(adapter, WlanConnectionInfo::kConnected));
            } else if (filter == WlanFilter::All) {
                found.push_back(Describe(adapter, WlanConnectionInfo::kDisconnected));
            }
        }
        connections = std::move(found);
    });
}

result_t WlanService::GetAvailableNetworks(WlanConnections& networks) {
    return EnumerateConnections(WlanFilter::All, networks);
}

result_t WlanService::GetNetworkCategoryByAdapterId(const winapi::GUID& adapterId, std::uint32_t& category) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        for (const WlanAdapter& adapter : Wlan().adapters())
            if (adapter.id == adapterId) return category = adapter.category, tuva::sOk;
        return tuva::eNotFound;
    });
}

template <class Events, class Record>
void WlanService::Tell(result_t (Events::*event)(const Record&), Record record) {
    const auto tell = tuva::Make<Call>([this, event, record = std::move(record)] {
        tuva::EventSource<tuva::ISubscriptionTo<Events>>::Fire(event, record);
    });
    tuva::Check(pool_->AddTask(tell.get()));
}

void WlanService::OnChange(const WlanAdapter* before, const WlanAdapter* now) {
    const auto tell = [this](const WlanAdapter& adapter, std::uint32_t flags) {
        Tell(&IWlanConnectionEvents::OnConnectionChanged, Describe(adapter, flags));
    };
    const bool was = before && before->connected, is = now && now->connected;
    if (!was || !is || before->ssid != now->ssid) {
        if (was) tell(*before, WlanConnectionInfo::kDisconnected);
        if (is) tell(*now, WlanConnectionInfo::kConnected);
    } else if (before->bssid != now->bssid) {
        tell(*now, WlanConnectionInfo::kConnected | WlanConnectionInfo::kAccessPointChanged);
    }
    if (before && now && before->category != now->category)
        Tell(&INetworkCategoryEvents::OnCategoryChanged, NetworkCategoryChange{now->id, now->category});
}

}  // namespace host
