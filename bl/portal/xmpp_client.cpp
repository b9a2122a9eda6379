// Passes the portal's requests to their handlers, and creates channels for the product's own messages.
//
// Handlers are called with `generalLock_` held, and subscribers to OnConnectionChanged, too. So no handler is
// called after it has unregistered, and new channels and responders miss no change.
#include <unordered_map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/portal/identity.h"
#include "tuva/windows/environment.h"
#include "xmpp_senders.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tuva::InterfacePtr;
using tuva::result_t;

using Subscribers = tuva::EventSource<IXmppClientEventsSubscription>;
using Handler = InterfacePtr<IXmppMessageHandler>;

class XmppClientLogic final : public Logic<XmppClientLogic, Uses<ITolkClientInfoProvider, IXmppTransport>,
                                           Publishes<Subscribers, IXmppClient, IXmppChannelFactory>,
                                           Listens<ITolkConnectionStatusEvent, IXmppTransportEvents>,
                                           CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kXmppClientLogicClass;
    static constexpr char kName[] = "XmppClientLogic";

    explicit XmppClientLogic(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<ITolkConnectionStatusEvent>();
        std::ignore = Logic::Subscribe<IXmppTransportEvents>();
    }

    // --- Connection

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            initialized_ = true;
            lock.unlock();
            TUVA_TRACE(tracer(), 700) << "Xmpp channel initialized";
            Subscribers::Fire(&IXmppClientEvents::OnInitialized);

            ITolkClientInfoProvider& client = Get<ITolkClientInfoProvider>();
            lock.lock();  // keeps this status from overwriting a newer one
            ConnectionStatus status{};
            tuva::Check(client.GetConnectionStatus(status));
            Get<IXmppTransport>();
            return OnConnectionStatusChanged(status);
        });
    }

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        return Guarded([&] {
            const bool connected = status == ConnectionStatus::Connected;
            std::scoped_lock lock(generalLock_);
            if (std::exchange(connected_, connected) == connected) return;
            TUVA_TRACE(tracer(), 700) << "Connection status changed: " << (connected ? 1 : 0);
            Subscribers::Fire(&IXmppClientEvents::OnConnectionChanged, connected);
        });
    }

    result_t CreateChannel(const XmppChannelOptions& options, InterfacePtr<IXmppChannel>& channel) override {
        TUVA_TRACE(tracer(), 700) << "Creating channel for jid: " << options.jid;
        channel.reset();
        const result_t created = Guarded([&] {
            std::scoped_lock lock(generalLock_);
            channel = MakeChannel(*this, options, productVersion_, initialized_, connected_);
        });
        return TraceFailure(tracer(), created, "CreateChannel");
    }

    // --- Requests. A handler's destructor may change the table, so it never runs during another change.

    result_t RegisterMessageHandler(tuva::SerId type, IXmppMessageHandler* handler) override {
        if (!handler) return tuva::eInvalidArgument;
        return Guarded([&] {
            Handler replaced(handler);
            std::scoped_lock lock(generalLock_);
            std::swap(handlers_[type], replaced);
        });
    }

    result_t UnregisterMessageHandler(tuva::SerId type) override {
        decltype(handlers_)::node_type removed;
        std::scoped_lock lock(generalLock_);
        removed = handlers_.extract(type);
        return removed ? tuva::sOk : tuva::eNotFound;
    }

    result_t UnregisterMessageHandler(IXmppMessageHandler* handler) override {
        const Handler removed(handler);
        std::scoped_lock lock(generalLock_);
        const auto count =
            std::erase_if(handlers_, [&](const auto& entry) { return entry.second == removed; });
        return count != 0 ? tuva::sOk : tuva::eNotFound;
    }

    result_t OnMessage(std::string_view id, std::string_view requester,
                       const tuva::any_struct_t& message) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            const tuva::SerId type = message.GetSerId();
            TUVA_TRACE(tracer(), 700)
                << "Message arrived " << id << " serid: " << static_cast<std::uint32_t>(type);
            if (IsStopping()) {
                TUVA_TRACE(tracer(), 500) << "Process message " << id << " cancelled when stopping";
                return tuva::eOperationCancelled;
            }
            const auto found = handlers_.find(type);
            if (found == handlers_.end()) return tuva::sOk;
            const Handler handler = found->second;
            const auto responder = MakeResponder(*this, id, requester, productVersion_);
            return handler->OnXmppMessage(tuva::any_struct_t(message), responder.get());
        });
    }

    result_t OnAck(std::string_view) override { return tuva::sOk; }
    result_t OnResult(std::string_view, result_t) override { return tuva::sOk; }

private:
    const tuva::string8_t productVersion_ =
        tuva::GetEnvironmentString(context().environment.get(), "%ProductVersion%");

    // Guarded by `generalLock_`:
    bool initialized_ = false, connected_ = false;
    std::unordered_map<tuva::SerId, Handler> handlers_;
};

}  // namespace

extern const LogicRegistryRecord kXmppClient = LogicRegistryRecord::Of<XmppClientLogic>();

}  // namespace bl::portal
