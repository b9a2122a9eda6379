// How the host's portal client carries messages between the product and the portal.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

// What ends a message, besides a failure.
enum class XmppWaitStrategy : std::uint32_t { WaitResult = 0, WaitAck = 1, WaitReply = 2 };

struct XmppChannelOptions {
    tuva::string8_t jid;  // the address at the other end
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

// Its events never come from inside a call.
struct IXmppTransport : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x98FCFCA9};
    // A failure: refused, and no event follows.
    virtual tuva::result_t Send(tuva::anydescrptr_t message, const XmppChannelOptions& options,
                                std::string_view id) = 0;
    virtual tuva::result_t Cancel(std::string_view id) = 0;  // the result 0x80000051 follows
};

struct IXmppTransportEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA74BCAE2};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xBAC045DA};
    // A request, or the reply to the message of this id. The sender belongs to the portal.
    virtual tuva::result_t OnMessage(std::string_view id, std::string_view sender,
                                     const tuva::any_struct_t& message) = 0;
    virtual tuva::result_t OnAck(std::string_view id) = 0;
    virtual tuva::result_t Reserved() { return tuva::eNotImplemented; }
    virtual tuva::result_t OnResult(std::string_view id, tuva::result_t code) = 0;
};
