// Messages between the product and the portal, sent through the host's portal client.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

// The event that completes a message, apart from a failure.
enum class XmppWaitStrategy : std::uint32_t { WaitResult = 0, WaitAck = 1, WaitReply = 2 };

struct XmppChannelOptions {
    tuva::string8_t jid;  // recipient's address
    XmppWaitStrategy waitStrategy = XmppWaitStrategy::WaitResult;
    // Only the transport knows what these mean.
    bool flag1 = false;
    std::uint32_t number = 0;
    bool flag2 = false;
    tuva::string8_t text;
    bool flag3 = false;
    std::int32_t replyOptions = -1;

    bool operator==(const XmppChannelOptions&) const = default;
};

// Events are never sent from within a call.
struct IXmppTransport : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x98FCFCA9};
    // If it fails, no event follows.
    virtual tuva::result_t Send(tuva::anydescrptr_t message, const XmppChannelOptions& options,
                                std::string_view id) = 0;
    virtual tuva::result_t Cancel(std::string_view id) = 0;  // OnResult follows, with 0x80000051
};

struct IXmppTransportEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA74BCAE2};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xBAC045DA};
    // Delivers a request, or the reply to the message with this ID. The sender belongs to the portal.
    virtual tuva::result_t OnMessage(std::string_view id, std::string_view sender,
                                     const tuva::any_struct_t& message) = 0;
    virtual tuva::result_t OnAck(std::string_view id) = 0;
    virtual tuva::result_t Reserved() { return tuva::eNotImplemented; }
    virtual tuva::result_t OnResult(std::string_view id, tuva::result_t code) = 0;
};
