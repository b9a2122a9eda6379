#include "bl/core/message_dispatcher.h"

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <condition_variable>

#include "construction.h"
#include "ostrel/guarded.h"
#include "tuva/exception.h"
#include "tuva/windows/token.h"

namespace product_platform {
namespace {

using ost::error_t;
using Mode = MessageDispatcher::Mode;

struct Combiner {
    using result_type = error_t;
    Mode mode = Mode::Listening;

    template <class Answers>
    error_t operator()(Answers answer, Answers end) const {
        const bool deciding = mode == Mode::Deciding;
        for (; answer != end; ++answer) {
            const error_t result =
                ost_tuva::Guarded(deciding ? tuva::ModuleTracer() : nullptr, [&] { return *answer; });
            if (deciding && (Failed(result) || result == ost::sDecided)) return result;
        }
        return ost::sOk;
    }
};

using Signal = boost::signals2::signal<error_t(const ost::Message&), Combiner>;

MessageDispatcher::Handler AfterConstruction(const std::weak_ptr<void>& owner,
                                             const MessageDispatcher::Handler& handler) {
    const auto construction = Construction::Of(owner);
    if (!construction || !construction->IsRunning()) return handler;
    return
        [=](const ost::Message& message) { return construction->AdmitEvent() ? handler(message) : ost::sOk; };
}

// The handler of this message stops the dispatcher, so the stop must not wait for its delivery.
bool IsRelease(const ost::Message& message) {
    return message.messageClass == ost::MessageClass::Core && message.id == ost::kRelease;
}

}  // namespace

// Lets the stop refuse new deliveries and wait for running ones.
struct MessageDispatcher::StopState {
    bool Enter() {
        std::scoped_lock lock(mutex);
        if (stopping) return false;
        ++inFlight;
        return true;
    }
    bool IsStopping() {
        std::scoped_lock lock(mutex);
        return stopping;
    }
    void Leave() {
        std::scoped_lock lock(mutex);
        if (--inFlight == 0) idle.notify_all();
    }
    void Stop() {
        std::unique_lock lock(mutex);
        stopping = true;
        idle.wait(lock, [&] { return inFlight == 0; });
    }

    std::mutex mutex;
    std::condition_variable idle;
    int inFlight = 0;
    bool stopping = false;
};

// Receives the messages of one object in one mode.
class MessageDispatcher::Receiver : public std::enable_shared_from_this<Receiver> {
public:
    Receiver(ost::Root& root, ost::Object& target, Mode mode, std::shared_ptr<StopState> stopState)
        : target_(target), mode_(mode), stopState_(std::move(stopState)) {
        const bool created =
            Succeeded(root.CreateObject(ost::kPlainReceiverClass, object_)) &&
            Succeeded(object_->SetProperty(ost::PropertyId::Owner, static_cast<void*>(this))) &&
            Succeeded(object_->SetProperty(ost::PropertyId::MessageProcedure, &OnMessage)) &&
            Succeeded(object_->CompleteCreation());
        if (!created) throw tuva::Exception(u"Failed to create message receiver");
    }

    Connection Connect(ost::MessageClass messageClass, const Handler& handler, const Owner& owner) {
        std::scoped_lock lock(mutex_);
        if (!object_) return nullptr;
        if (!hubs_.contains(messageClass) &&
            Failed(target_.Subscribe(messageClass, mode_ == Mode::Deciding, *object_)))
            throw tuva::Exception(u"Failed to register message handler");
        auto& hub = hubs_[messageClass];
        if (!hub) hub = std::make_shared<Signal>(Combiner{mode_});
        Signal::slot_type slot(owner ? AfterConstruction(*owner, handler) : handler);
        if (owner) slot.track_foreign(*owner);
        const auto connection = hub->connect(slot);
        return Connection(this, [self = shared_from_this(), connection](void*) {
            connection.disconnect();
            self->DropUnused();
        });
    }

    // Afterwards, the framework may be destroyed before the connections and the dispatcher.
    void Close() {
        ost::ObjectPtr closed;  // outside the lock: releasing it waits for running deliveries
        std::scoped_lock lock(mutex_);
        for (const auto& [messageClass, hub] : hubs_) hub->disconnect_all_slots();
        hubs_.clear();
        closed = std::move(object_);
    }

private:
    static error_t OnMessage(ost::Object& receiver, const ost::Message& message) {
        void* owner = nullptr;
        if (Failed(ost::GetProperty(receiver, ost::PropertyId::Owner, owner)) || !owner)
            return ost::eUnexpected;
        return static_cast<Receiver*>(owner)->Receive(message);
    }

    error_t Receive(const ost::Message& message) {
        if (IsRelease(message)) return Deliver(message);
        if (!stopState_->Enter()) return ost::sOk;
        const error_t result = Deliver(message);
        stopState_->Leave();
        return result;
    }

    error_t Deliver(const ost::Message& message) noexcept {
        std::shared_ptr<Signal> hub;
        {
            std::scoped_lock lock(mutex_);
            const auto entry = hubs_.find(message.messageClass);
            if (entry == hubs_.end()) return ost::sOk;
            hub = entry->second;
        }
        return ost_tuva::Guarded(tuva::ModuleTracer(), [&] {
            // Handlers run with the product's identity, not the sender's.
            const tuva::windows::RevertToSelfScope self;
            return (*hub)(message);
        });
    }

    void DropUnused() {
        std::scoped_lock lock(mutex_);
        std::erase_if(hubs_, [&](const auto& entry) {
            if (!entry.second->empty()) return false;
            static_cast<void>(target_.Unsubscribe(entry.first, *object_));
            return true;
        });
    }

    ost::Object& target_;
    const Mode mode_;
    const std::shared_ptr<StopState> stopState_;
    std::mutex mutex_;
    std::map<ost::MessageClass, std::shared_ptr<Signal>> hubs_;
    ost::ObjectPtr object_;
};

MessageDispatcher::MessageDispatcher(ost::Root& root, ost::Object& taskManager)
    : root_(root), taskManager_(taskManager), stopState_(std::make_shared<StopState>()) {}

MessageDispatcher::~MessageDispatcher() {
    Stop();
}

MessageDispatcher::Receiver& MessageDispatcher::GetReceiver(ost::Object& target, Mode mode) {
    std::scoped_lock lock(mutex_);
    auto& receiver = receivers_[{&target, mode}];
    if (!receiver) receiver = std::make_shared<Receiver>(root_, target, mode, stopState_);
    return *receiver;
}

MessageDispatcher::Connection MessageDispatcher::Register(ost::Object& target, Mode mode, Target where,
                                                          ost::MessageClass messageClass,
                                                          const Handler& handler, const Owner& owner) {
    if (where != Target::Object && where != Target::TaskManager && where != Target::Both)
        throw tuva::Exception(u"Invalid message type");
    if (stopState_->IsStopping()) return nullptr;
    auto connections = std::make_shared<std::vector<Connection>>();
    if (where != Target::TaskManager)
        connections->push_back(GetReceiver(target, mode).Connect(messageClass, handler, owner));
    if (where != Target::Object)
        connections->push_back(GetReceiver(taskManager_, mode).Connect(messageClass, handler, owner));
    return connections;
}

void MessageDispatcher::Stop() {
    stopState_->Stop();
    std::scoped_lock lock(mutex_);
    for (const auto& [key, receiver] : receivers_)
        if (receiver) receiver->Close();
}

}  // namespace product_platform
