// Messages between the product and the customer portal: its requests to us, and ours to it.
#pragma once

#include "bl/ipm/ipm_service.h"
#include "tuva/host/portal_transport.h"

namespace product_platform {

inline constexpr tuva::ClassId kXmppClientLogicClass{0xC417E14B};

// --- The portal's requests ----------------------------------------------------------------------------

struct IXmppResponder : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x65A315B2};
    // Waits for a connection as long as somebody holds the responder; a later reply replaces it meanwhile.
    // 0x80000067 once one was sent.
    virtual tuva::result_t Reply(const tuva::any_struct_t& reply) = 0;
};

// It is called under the client's lock, so it must not wait for another thread that needs the client.
struct IXmppMessageHandler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x52BA4C12};
    virtual tuva::result_t OnXmppMessage(const tuva::any_struct_t& message, IXmppResponder* responder) = 0;
};

struct IXmppClient : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x42F63560};
    // In place of the one that the type had.
    virtual tuva::result_t RegisterMessageHandler(tuva::SerId type, IXmppMessageHandler* handler) = 0;
    // 0x8000004C: there was none.
    virtual tuva::result_t UnregisterMessageHandler(tuva::SerId type) = 0;
    virtual tuva::result_t UnregisterMessageHandler(IXmppMessageHandler* handler) = 0;  // of all its types
};

struct IXmppClientEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x66DB31F7};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xEA8EA0FC};
    virtual tuva::result_t OnInitialized() = 0;
    virtual tuva::result_t OnConnectionChanged(bool connected) = 0;
};
using IXmppClientEventsSubscription = tuva::ISubscriptionTo<IXmppClientEvents>;

// --- The product's own messages -----------------------------------------------------------------------

// A handler is called once at most.
struct IXmppResultHandler : tuva::IObject {
    virtual tuva::result_t OnResult(tuva::result_t result) = 0;
};
struct IXmppAckHandler : IXmppResultHandler {
    virtual tuva::result_t OnAck() = 0;
};
struct IXmppReplyHandler : IXmppResultHandler {
    virtual tuva::result_t OnReply(const tuva::any_struct_t& reply) = 0;
};

using ICancelHandle = ipm::ICancellableRequest;

// To one address. Messages wait for a connection, and leave in order. Those that have not ended go with the
// channel, without a word; a cancel handle keeps it. Handlers and `cancel` may be null.
struct IXmppChannel : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x35AEAAF4};
    virtual tuva::result_t Send(const tuva::any_struct_t& message, IXmppResultHandler* handler) = 0;
    virtual tuva::result_t SendAndWaitAck(const tuva::any_struct_t& message, IXmppAckHandler* handler,
                                          tuva::InterfacePtr<ICancelHandle>* cancel) = 0;
    virtual tuva::result_t SendAndWaitReply(const tuva::any_struct_t& message, IXmppReplyHandler* handler,
                                            tuva::InterfacePtr<ICancelHandle>* cancel) = 0;
};

struct IXmppChannelFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x42B93F5E};
    virtual tuva::result_t CreateChannel(const XmppChannelOptions& options,
                                         tuva::InterfacePtr<IXmppChannel>& channel) = 0;
};

}  // namespace product_platform
