#include "host/portal/portal_transport.h"

#include <algorithm>

#include "host/process/host.h"

namespace host {

using tuva::result_t;

constexpr std::size_t kKeptMessages = 1000;

PortalTransport::PortalTransport(Host& host)
    : server_(host.Get<PortalServer>()),
      client_(host.Get<PortalClient>()),
      events_(host.Serve<Events<IXmppTransportEvents>>()) {}

bool PortalTransport::BelongsToPortal(std::string_view address) const {
    return std::ranges::count(server_.Read(&PortalSetup::addresses), address) != 0;
}

result_t PortalTransport::Send(tuva::anydescrptr_t message, const XmppChannelOptions& options,
                               std::string_view id) {
    if (!message.object || !message.descriptor) return tuva::eInvalidArgument;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        if (!client_.isConnected()) return tuva::eNotReady;
        const Sent sent{std::string(id), options, tuva::any_struct_t(message)};
        std::scoped_lock lock(mutex_);
        client_.Later([self = tuva::InterfacePtr(this), id = sent.id] { self->Answer(id); });
        unanswered_.insert_or_assign(sent.id, sent);
        if (sent_.size() == kKeptMessages) sent_.pop_front();
        sent_.push_back(sent);
        return tuva::sOk;
    });
}

void PortalTransport::Answer(const std::string& id) {
    std::unique_lock lock(mutex_);
    const auto entry = unanswered_.extract(id);
    lock.unlock();
    if (!entry) return;
    const auto& [jid, strategy] = std::tie(entry.mapped().options.jid, entry.mapped().options.waitStrategy);

    result_t result = tuva::eNetworkError;
    if (client_.isConnected()) result = BelongsToPortal(jid) ? server_.TakeMessageResult() : tuva::eNotFound;
    if (Failed(result) || strategy == XmppWaitStrategy::WaitResult) {
        events_.Fire(&IXmppTransportEvents::OnResult, id, result);
    } else if (strategy == XmppWaitStrategy::WaitAck) {
        events_.Fire(&IXmppTransportEvents::OnAck, id);
    } else {
        events_.Fire(&IXmppTransportEvents::OnMessage, id, jid, entry.mapped().message);
    }
}

result_t PortalTransport::Cancel(std::string_view id) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(mutex_);
        const auto entry = unanswered_.find(id);
        if (entry == unanswered_.end()) return tuva::eNotFound;
        client_.Soon([&events = events_, id = entry->first] {
            events.Fire(&IXmppTransportEvents::OnResult, id, tuva::eOperationCancelled);
        });
        unanswered_.erase(entry);
        return tuva::sOk;
    });
}

void PortalTransport::Receive(std::string_view id, std::string_view sender,
                              const tuva::any_struct_t& message) {
    // Messages can switch the product to another account.
    if (!BelongsToPortal(sender)) {
        TUVA_TRACE(tuva::ModuleTracer(), 300)
            << "Message " << id << " is dropped: " << sender << " is no address of the portal";
        return;
    }
    std::ignore = client_.Start();  // reports the connection before the message
    client_.Soon(
        [self = tuva::InterfacePtr(this), id = std::string(id), sender = std::string(sender), message] {
            if (self->client_.isConnected())
                self->events_.Fire(&IXmppTransportEvents::OnMessage, id, sender, message);
        });
}

std::vector<PortalTransport::Sent> PortalTransport::sent() const {
    std::scoped_lock lock(mutex_);
    return {sent_.begin(), sent_.end()};
}

}  // namespace host
