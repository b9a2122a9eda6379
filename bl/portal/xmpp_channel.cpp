// Sends messages to one of the portal's bots. A message is first queued, then in a pass of the pipeline, then
// pending until the first answer.
//
// The two locks are never held together or while calling handlers. So handlers can send, cancel, create
// another channel, or release this one.
#include <algorithm>
#include <deque>
#include <unordered_map>

#include "bl/core/task_pipeline.h"
#include "common_info.h"
#include "tuva/guid.h"
#include "xmpp_proxies.h"
#include "xmpp_senders.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using enum XmppWaitStrategy;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::trace::WriteHex32;

const char* GetName(XmppWaitStrategy strategy) {
    if (strategy == WaitReply) return "WaitReply";
    return strategy == WaitAck ? "WaitAck" : "WaitResult";
}

// A handler, and the answer that it waits for.
struct Waiter {
    template <class Handler>
    Handler* If(XmppWaitStrategy wanted) const {
        return strategy == wanted ? static_cast<Handler*>(handler.get()) : nullptr;
    }

    XmppWaitStrategy strategy;
    InterfacePtr<IXmppResultHandler> handler;  // of the strategy's type, or null
};

struct XmppOutgoingMessage {
    std::string id;
    Waiter waiter;
    tuva::any_struct_t message;
};

class XmppChannel final : public ProxyTarget<IXmppChannel, IXmppTransportEvents, IXmppClientEvents> {
public:
    XmppChannel(const LogicBase& client, const XmppChannelOptions& options, std::string_view productVersion)
        : locator_(client.context().locator),
          tracer_(tuva::Get<tuva::ITracer>(*locator_)),
          options_(options),
          productVersion_(productVersion),
          prefix_("bl\t[XmppChannel]\tBot: " + options.jid + " "),
          pipeline_(client) {
        tuva::Check(clientEvents_.Subscribe(*locator_, this));
    }

    // --- Sending

    result_t Send(const tuva::any_struct_t& message, IXmppResultHandler* handler) override {
        return Enqueue(message, WaitResult, handler, nullptr);
    }
    result_t SendAndWaitAck(const tuva::any_struct_t& message, IXmppAckHandler* handler,
                            InterfacePtr<ICancelHandle>* cancel) override {
        return Enqueue(message, WaitAck, handler, cancel);
    }
    result_t SendAndWaitReply(const tuva::any_struct_t& message, IXmppReplyHandler* handler,
                              InterfacePtr<ICancelHandle>* cancel) override {
        return Enqueue(message, WaitReply, handler, cancel);
    }

    // --- Events of the transport

    result_t OnMessage(std::string_view id, std::string_view sender,
                       const tuva::any_struct_t& message) override {
        return OnEvent([&] {
            if (sender != options_.jid) return;
            const auto waiter = TakePending(id);
            auto* const handler = waiter ? waiter->If<IXmppReplyHandler>(WaitReply) : nullptr;
            if (!handler) return;
            TUVA_TRACE(tracer(), 700) << prefix_ << "Xmpp message arrived: " << id << " from jid: " << sender;
            std::ignore = handler->OnReply(tuva::any_struct_t(message));
        });
    }

    result_t OnAck(std::string_view id) override {
        return OnEvent([&] {
            const auto waiter = TakePending(id);
            auto* const handler = waiter ? waiter->If<IXmppAckHandler>(WaitAck) : nullptr;
            if (!handler) return;
            TUVA_TRACE(tracer(), 700) << prefix_ << "Xmpp ack arrived: " << id;
            std::ignore = handler->OnAck();
        });
    }

    result_t OnResult(std::string_view id, result_t code) override {
        return OnEvent([&] {
            const auto waiter = TakePending(id);
            if (!waiter) return;
            TUVA_TRACE(tracer(), 700)
                << prefix_ << "Xmpp result arrived: " << id << " code - " << WriteHex32{Code(code)};
            Report(*waiter, code);
        });
    }

    // --- Events of the client

    result_t OnInitialized() override {
        return OnEvent([&] {
            std::scoped_lock lock(stateLock_);
            if (std::exchange(initialized_, true)) return tuva::sOk;
            const result_t found = FindTransport();
            const result_t pushed = PlanSending();
            return Failed(found) ? found : pushed;
        });
    }

    result_t OnConnectionChanged(bool connected) override {
        return OnEvent([&] {
            std::scoped_lock lock(stateLock_);
            if (std::exchange(connected_, connected) == connected || !connected) return tuva::sOk;
            if (initialized_ && !transport_) std::ignore = FindTransport();
            return PlanSending();
        });
    }

private:
    class CancelHandle final : public tuva::Implements<ICancelHandle> {
    public:
        CancelHandle(XmppChannel* channel, std::string id) : channel_(channel), id_(std::move(id)) {}
        result_t Cancel() override {
            const InterfacePtr<CancelHandle> self(this);  // the handler may release this object
            return channel_->Guarded([&] { return channel_->Cancel(id_); });
        }

    private:
        const InterfacePtr<XmppChannel> channel_;
        const std::string id_;
    };

    tuva::ITracer* tracer() const { return tracer_.get(); }
    template <class Action>
    result_t Guarded(Action action) const {
        return tuva::Guarded(tracer(), action, prefix_.c_str());
    }
    template <class Action>
    result_t OnEvent(Action action) {
        return UnlessGone(tracer(), action, prefix_.c_str());
    }

    // Called with `stateLock_` held.
    result_t FindTransport() {
        lookUp_ = Guarded([&] {
            InterfacePtr<IXmppTransport> transport;
            tuva::Check(tuva::GetInterfaceNoThrow(*locator_, transport));
            tuva::Check(transportEvents_.Subscribe(*locator_, this));
            transport_ = std::move(transport);
        });
        return lookUp_;
    }

    result_t Enqueue(const tuva::any_struct_t& message, XmppWaitStrategy strategy,
                     IXmppResultHandler* handler, InterfacePtr<ICancelHandle>* cancel) {
        if (!message) return tuva::eInvalidArgument;
        return Guarded([&] {
            XmppOutgoingMessage outgoing{
                message.descriptor()->name, {strategy, InterfacePtr(handler)}, message};
            outgoing.id.append("_").append(tuva::FormatGuid(tuva::NewGuid()));
            if (cancel) *cancel = MakeCancelHandle(outgoing.id);
            {
                std::scoped_lock lock(queueLock_);
                TUVA_TRACE(tracer(), 700)
                    << prefix_ << "Added message with " << GetName(strategy) << " wait strategy";
                queue_.push_back(std::move(outgoing));
            }
            std::ignore = PlanSending();
        });
    }

    InterfacePtr<ICancelHandle> MakeCancelHandle(const std::string& id) {
        InterfacePtr<ICancelHandle> handle;
        if (const result_t result = Guarded([&] { handle = tuva::Make<CancelHandle>(this, id); });
            Failed(result)) {
            TUVA_TRACE(tracer(), 300)
                << prefix_ << "Can't create cancellable handler, result - " << WriteHex32{Code(result)};
        }
        return handle;
    }

    // The task holds the channel, so a released channel still sends its messages while connected.
    result_t PlanSending() {
        return pipeline_.PushTask([self = InterfacePtr(this)] { self->SendMessages(); }, "SendMessages");
    }

    bool IsReady() {
        std::scoped_lock lock(stateLock_);
        return initialized_ && connected_;
    }

    void SendMessages() {
        while (IsReady()) {
            TUVA_TRACE(tracer(), 700) << prefix_ << "Start trying sending messages";
            std::deque<XmppOutgoingMessage> pass;
            {
                std::scoped_lock lock(queueLock_);
                pass.swap(queue_);
            }
            if (pass.empty()) return;
            for (; !pass.empty(); pass.pop_front()) SendOne(pass.front(), pass.size() - 1);
        }
    }

    void SendOne(XmppOutgoingMessage& outgoing, std::size_t waiting) {
        FillCommonInfo(outgoing.message, *locator_, productVersion_);
        if (const result_t result = HandOver(outgoing); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << prefix_ << "Can't send xmpp message - " << WriteHex32{Code(result)};
            Report(outgoing.waiter, result);
        }
        TUVA_TRACE(tracer(), 700) << prefix_ << "Send message " << outgoing.id << " with "
                                  << GetName(outgoing.waiter.strategy)
                                  << " strategy. Queue size: " << waiting;
    }

    // Holds the lock, so that the transport knows all messages that Cancel finds pending.
    result_t HandOver(const XmppOutgoingMessage& outgoing) {
        std::scoped_lock lock(stateLock_);
        if (!transport_) return lookUp_;
        const result_t result = Guarded([&] {
            XmppChannelOptions options = options_;
            options.waitStrategy = outgoing.waiter.strategy;
            pending_.emplace(outgoing.id, outgoing.waiter);
            return transport_->Send(outgoing.message.view(), options, outgoing.id);
        });
        if (Failed(result)) pending_.erase(outgoing.id);
        return result;
    }

    std::optional<Waiter> TakePending(std::string_view id) {
        std::scoped_lock lock(stateLock_);
        auto node = pending_.extract(std::string(id));
        return node ? std::optional(std::move(node.mapped())) : std::nullopt;
    }

    std::optional<Waiter> TakeQueued(const std::string& id) {
        std::scoped_lock lock(queueLock_);
        const auto queued = std::ranges::find(queue_, id, &XmppOutgoingMessage::id);
        if (queued == queue_.end()) return std::nullopt;
        Waiter waiter = std::move(queued->waiter);
        queue_.erase(queued);
        return waiter;
    }

    // Can't cancel a message that a pass has taken but not handed over.
    result_t Cancel(const std::string& id) {
        if (const auto waiter = TakeQueued(id)) {
            TUVA_TRACE(tracer(), 700) << prefix_ << "Remove message " << id << " from pending";
            Report(*waiter, tuva::eOperationCancelled);
            return tuva::sOk;
        }
        std::scoped_lock lock(stateLock_);
        if (!pending_.contains(id)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << prefix_ << "Canceling message " << id;
        return transport_->Cancel(id);
    }

    // An exception must not affect other messages.
    void Report(const Waiter& waiter, result_t result) const {
        if (waiter.handler) std::ignore = Guarded([&] { return waiter.handler->OnResult(result); });
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const XmppChannelOptions options_;
    const tuva::string8_t productVersion_, prefix_;

    std::mutex queueLock_;
    std::deque<XmppOutgoingMessage> queue_;

    std::recursive_mutex stateLock_;
    bool initialized_ = false, connected_ = false;
    std::unordered_map<std::string, Waiter> pending_;
    InterfacePtr<IXmppTransport> transport_;
    result_t lookUp_ = tuva::sOk;  // why there is no transport

    SequentialTaskPipeline pipeline_;
    TransportSubscription transportEvents_;
    ClientSubscription clientEvents_;
};

}  // namespace

InterfacePtr<IXmppChannel> MakeChannel(const LogicBase& client, const XmppChannelOptions& options,
                                       std::string_view productVersion, bool initialized, bool connected) {
    const auto channel = tuva::Make<XmppChannel>(client, options, productVersion);
    if (connected) std::ignore = channel->OnConnectionChanged(true);
    if (initialized) std::ignore = channel->OnInitialized();
    return channel;
}

}  // namespace bl::portal
