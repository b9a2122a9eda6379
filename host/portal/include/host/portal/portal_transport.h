// Messages of the simulated portal. If the product waits for a reply, the portal's bots send a copy of the
// message.
#pragma once

#include <map>

#include "host/portal/portal_client.h"
#include "tuva/host/portal_transport.h"

namespace host {

class PortalTransport final : public tuva::Implements<IXmppTransport> {
public:
    struct Sent {
        std::string id;
        XmppChannelOptions options;
        tuva::any_struct_t message;
    };

    explicit PortalTransport(Host& host);

    tuva::result_t Send(tuva::anydescrptr_t message, const XmppChannelOptions& options,
                        std::string_view id) override;
    tuva::result_t Cancel(std::string_view id) override;

    // Simulates a message to the product. Drops it unless the sender belongs to the portal and the client is
    // connected.
    void Receive(std::string_view id, std::string_view sender, const tuva::any_struct_t& message);

    std::vector<Sent> sent() const;  // the last 1000

private:
    bool BelongsToPortal(std::string_view address) const;
    void Answer(const std::string& id);

    PortalServer& server_;
    PortalClient& client_;
    Events<IXmppTransportEvents>& events_;

    mutable std::mutex mutex_;
    std::map<std::string, Sent, std::less<>> unanswered_;
    std::deque<Sent> sent_;
};

}  // namespace host
