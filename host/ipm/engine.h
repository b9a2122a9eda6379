#pragma once

#include <condition_variable>
#include <functional>

#include "document.h"
#include "filters.h"
#include "host/framework/thread_pool.h"
#include "tuva/host/http.h"

namespace host {

class Host;
class StatisticsFile;

namespace ipm {

// Downloads the server's document when the module requests it, stores it, and selects the content that
// applies. Reads downloaded documents and notifies subscribers on its own thread, outside the lock.
class Engine final : public tuva::Implements<ipm_pdk::IIpmComponent, ipm_pdk::IContentUpdatesService,
                                             ipm_pdk::IIpmParamsManager> {
public:
    explicit Engine(Host& host);

    // Throws if the stored document exists but can't be read now.
    void Start(const ipm_pdk::IpmSettings& settings);
    // Cancels all transfers and waits for their callbacks. Subscribers aren't notified afterwards.
    void Close();
    bool AwaitTransfers(Deadline deadline);

    tuva::result_t GetContent(tuva::SerId type, std::u16string_view locale,
                              ipm_pdk::Contents& contents) override;
    tuva::result_t UpdateContent(std::uint32_t flags, std::span<const tuva::SerId> types,
                                 ipm_pdk::IUpdateCallback* callback,
                                 tuva::InterfacePtr<tuva::IObject>& handle) override;
    tuva::result_t SendStatistics(std::span<const std::string_view> items) override;

    tuva::result_t SubscribeToContentUpdates(tuva::SerId type, std::u16string_view locale,
                                             ipm_pdk::IContentUpdatesSubscriber* subscriber) override;
    tuva::result_t UnsubscribeFromContentUpdates(ipm_pdk::IContentUpdatesSubscriber* subscriber) override;

    tuva::result_t InvalidateParams(const tuva::vector_t<tuva::string8_t>& names) override;

private:
    struct Subscription {
        tuva::SerId type;
        tuva::string16_t locale;
        tuva::InterfacePtr<ipm_pdk::IContentUpdatesSubscriber> subscriber;
        ipm_pdk::Contents known;  // once subscribed, used only on the engine's thread
    };
    using Subscriptions = std::vector<std::shared_ptr<Subscription>>;
    struct Transfer {
        tuva::InterfacePtr<network_services::IHttpRequestController> request;
        std::vector<tuva::InterfacePtr<ipm_pdk::IUpdateCallback>> waiting;
        bool hasEnded = false;  // only the callbacks may still be running
    };

    ipm_pdk::Contents Select(tuva::SerId type, std::u16string_view locale);
    ipm_pdk::Contents SelectDefaults(tuva::SerId type);

    void Post(std::function<void()> task);
    void TellLater();
    void TellSubscribers();
    void Complete(std::uint64_t transfer, tuva::result_t result, std::string_view body);
    std::chrono::seconds Take(std::string_view body);
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    const tuva::ObjectEnvironment environment_;
    StatisticsFile& statistics_;
    Filters filters_;
    tuva::InterfacePtr<tuva::IThreadPool> thread_;

    std::mutex mutex_;  // guards the members below
    std::condition_variable transferEnded_;
    ipm_pdk::IpmSettings settings_;
    std::shared_ptr<const Document> document_;  // null before `Start`
    Subscriptions subscriptions_;
    std::map<std::uint64_t, Transfer> transfers_;
    std::uint64_t lastTransfer_ = 0;
    bool closed_ = false;
};

}  // namespace ipm
}  // namespace host
