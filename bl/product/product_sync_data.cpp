#include "bl/core/product_sync_data.h"

#include <deque>

#include "bl/core/logic.h"
#include "bl/notifications/product_states.h"
#include "ostrel/message.h"

namespace bl::product {
namespace {

using namespace product_platform;
using tuva::result_t;

class ProductSyncData final
    : public Logic<ProductSyncData, Requires<INotificationReporter>, Serves<IProductSyncData>,
                   Publishes<IProductSyncDataEventsSubscription>, Fires<IProductStateChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xA95147E1};
    static constexpr char kName[] = "ProductSyncData";

    explicit ProductSyncData(Context context) : Logic(std::move(context)) {
        data_.tracer = tuva::MakeComponentTracer(*this->context().locator, "bl\t[States]");
    }

    result_t Lock(bool writer) override;
    void Unlock() override;
    void NeedSendStateChanged() override;
    ProductStateData* GetState() override { return &data_; }

    result_t Subscribe(IProductStateChangedEvent* sink) override { return subscribers_.Subscribe(sink); }
    result_t Unsubscribe(IProductStateChangedEvent* sink) override { return subscribers_.Unsubscribe(sink); }

private:
    // Changes made by one writer.
    struct Notifications {
        bool settingsChanged;
        bool stateChanged;
        ProductStateChange states;
        std::map<tuva::string8_t, bool> reports;
    };

    void BeginWriting();
    Notifications CollectNotifications();
    void Deliver(std::unique_lock<std::mutex>& queue);
    void Send(const Notifications& notifications);
    void SendStateChanged(const ProductStateChange& change);
    void SendReports(const std::map<tuva::string8_t, bool>& reports);
    result_t SendMessage(ost::MessageClass messageClass, ost::MessageId id);
    void TraceSent(const char* message, result_t result);

    tuva::EventList<IProductStateChangedEvent> subscribers_;

    std::recursive_mutex lock_;  // guards the next four members
    std::uint32_t lockCount_ = 0;
    bool writer_ = false;
    ProductStateData data_;
    tuva::vector_t<tuva::string8_t> statesAtLock_;

    std::mutex queueLock_;  // guards the rest
    std::deque<Notifications> queue_;
    bool delivering_ = false;
};

result_t ProductSyncData::Lock(bool writer) {
    TUVA_TRACE(tracer(), 800) << "Entered into Lock section. Writer is: " << writer;
    lock_.lock();
    ++lockCount_;
    TUVA_TRACE(tracer(), 800) << "[Lock] New lock count: " << lockCount_;
    if (lockCount_ == 1) writer_ = false;
    if (!writer || writer_) return tuva::sOk;

    const result_t result = Guarded([this] { BeginWriting(); });
    if (tuva::Succeeded(result)) return result;
    TUVA_TRACE(tracer(), 800) << "Exception. Current locks counter: " << lockCount_;
    --lockCount_;
    lock_.unlock();
    return result;
}

void ProductSyncData::BeginWriting() {
    statesAtLock_ = data_.states;
    data_.settingsChanged = data_.stateChanged = false;
    data_.pendingNotifications.clear();
    writer_ = true;
}

void ProductSyncData::Unlock() {
    std::unique_lock held(lock_, std::adopt_lock);
    --lockCount_;
    TUVA_TRACE(tracer(), 800) << "[Unlock] New lock count:" << lockCount_;
    if (!writer_ || lockCount_ != 0) {
        TUVA_TRACE(tracer(), 800) << "Unlock without send notifications" << lockCount_;
        return;
    }
    std::ignore = Guarded([&] {
        std::unique_lock queue(queueLock_);  // locked before `held` is released, to keep the order of changes
        queue_.push_back(CollectNotifications());
        TUVA_TRACE(tracer(), 800) << "Unlock with send notifications";
        held.unlock();
        Deliver(queue);
    });
}

ProductSyncData::Notifications ProductSyncData::CollectNotifications() {
    return {data_.settingsChanged,
            data_.stateChanged || data_.states != statesAtLock_,
            {data_.states, statesAtLock_},
            data_.pendingNotifications};
}

// Subscribers may change the states again. This thread sends those notifications next.
void ProductSyncData::Deliver(std::unique_lock<std::mutex>& queue) {
    if (delivering_) return;
    delivering_ = true;
    while (!queue_.empty()) {
        const Notifications next = std::move(queue_.front());
        queue_.pop_front();
        queue.unlock();
        std::ignore = Guarded([&] { Send(next); });
        queue.lock();
    }
    delivering_ = false;
}

void ProductSyncData::Send(const Notifications& notifications) {
    TUVA_TRACE(tracer(), 800) << "SendNotifications";
    if (notifications.stateChanged) SendStateChanged(notifications.states);
    if (notifications.settingsChanged) {
        TUVA_TRACE(tracer(), 800) << "SendSettingsChanged";
        TraceSent("SETTINGS_CHANGED", SendMessage(ost::MessageClass::Settings, ost::kSettingsChanged));
    }
    if (!notifications.reports.empty()) SendReports(notifications.reports);
}

void ProductSyncData::SendStateChanged(const ProductStateChange& change) {
    TUVA_TRACE(tracer(), 800) << "SendStateChanged";
    const result_t sent = SendMessage(ost::MessageClass::Product, ost::kProductStateChanged);
    Fire(&IProductStateChangedEvent::OnProductStateChanged, change);
    subscribers_.Fire(&IProductStateChangedEvent::OnProductStateChanged, change);
    TraceSent("PRODUCT_STATE_CHANGED", sent);
}

void ProductSyncData::SendReports(const std::map<tuva::string8_t, bool>& reports) {
    TUVA_TRACE(tracer(), 800) << "SendStatusChanged";
    try {
        auto& reporter = Get<INotificationReporter>();
        for (const auto& [state, old] : reports) old ? reporter.ReportOld(state) : reporter.Report(state);
    } catch (const std::exception& error) {
        TUVA_TRACE(tracer(), 300) << "Failed to send state notifications: " << error.what();
    }
}

// Fails before the product has started. Subscribers are notified anyway.
result_t ProductSyncData::SendMessage(ost::MessageClass messageClass, ost::MessageId id) {
    return Guarded([&] { return context().container->sysSendMsg(messageClass, id); });
}

void ProductSyncData::TraceSent(const char* message, result_t result) {
    if (tuva::Succeeded(result)) {
        TUVA_TRACE(tracer(), 800) << message << " message was sent";
    } else {
        TUVA_TRACE(tracer(), 300) << "Failed to send " << message << " message " << result;
    }
}

void ProductSyncData::NeedSendStateChanged() {
    TUVA_TRACE(tracer(), 800) << "NeedSendStateChanged";
    if (data_.stateChanged) return;
    TUVA_TRACE(tracer(), 800) << "Need to send PRODUCT_STATE_CHANGED message";
    data_.stateChanged = true;
}

}  // namespace

extern const LogicRegistryRecord kProductSyncData = LogicRegistryRecord::Of<ProductSyncData>();

}  // namespace bl::product
