// The host's services for the machine's Wi-Fi adapters: host.Get<WlanService>().
#pragma once

#include <atomic>
#include <functional>

#include "tuva/event_list.h"
#include "tuva/host/threads.h"
#include "tuva/host/wlan.h"

namespace winapi {
struct WlanAdapter;
}

namespace host {

class Host;

// Offers the adapters' state in two ways: interfaces that the product queries, and event sources
// for those who subscribe to connections or network categories. SetAccessLimited overrides
// nothing, so it's reached only through the concrete class.
class WlanService final
    : public tuva::Implements<
          network_services::IWlanInfoProvider, network_services::IWlanAvailableNetworks,
          network_services::INetworkCategoryProvider,
          tuva::EventSource<tuva::ISubscriptionTo<network_services::IWlanConnectionEvents>>,
          tuva::EventSource<tuva::ISubscriptionTo<network_services::INetworkCategoryEvents>>> {
public:
    explicit WlanService(Host& host);
    ~WlanService() override;

    // If true, connections can't be listed.
    void SetAccessLimited(bool limited) { limited_ = limited; }

    tuva::result_t EnumerateConnections(network_services::WlanFilter filter,
                                        network_services::WlanConnections& connections) override;
    tuva::result_t GetAvailableNetworks(network_services::WlanConnections& networks) override;
    tuva::result_t GetNetworkCategoryByAdapterId(const winapi::GUID& adapterId,
                                                 std::uint32_t& category) override;

private:
    void OnChange(const winapi::WlanAdapter* before, const winapi::WlanAdapter* now);
    // Takes the event as a pointer to a method of Events, so one template can serve both event
    // interfaces. The record is passed by value and doesn't depend on the caller's variable.
    template <class Events, class Record>
    void Tell(tuva::result_t (Events::*event)(const Record&), Record record);

    // Atomic, so one thread may set the limit while another reads it, without a lock.
    std::atomic<bool> limited_ = false;
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
};

}  // namespace host
