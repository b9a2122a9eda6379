// Messages between the product and the portal, in both directions.
#pragma once

#include "bl/ipm/ipm_service.h"
#include "tuva/host/portal_transport.h"

namespace product_platform {

inline constexpr tuva::ClassId kXmppClientLogicClass{0xC417E14B};

// --- The portal's requests ----------------------------------------------------------------------------

struct IXmppResponder : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x65A315B2};
    // Sends the reply when there is a connection, unless the responder is released before. Until then, a new
    // reply replaces the last one. Returns 0x80000067 after the first attempt to send one.
    virtual tuva::result_t Reply(const tuva::any_struct_t& reply) = 0;
};

// Called with the client's lock held, so it must not wait for threads that need the client.
struct IXmppMessageHandler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x52BA4C12};
    virtual tuva::result_t OnXmppMessage(const tuva::any_struct_t& message, IXmppResponder* responder) = 0;
};

struct IXmppClient : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x42F63560};
    // Replaces the type's previous handler.
    virtual tuva::result_t RegisterMessageHandler(tuva::SerId type, IXmppMessageHandler* handler) = 0;
    // Both return 0x8000004C if there was no handler.
    virtual tuva::result_t UnregisterMessageHandler(tuva::SerId type) = 0;
    virtual tuva::result_t UnregisterMessageHandler(IXmppMessageHandler* handler) = 0;  // for all its types
};

struct IXmppClientEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x66DB31F7};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xEA8EA0FC};
    virtual tuva::result_t OnInitialized() = 0;
    virtual tuva::result_t OnConnectionChanged(bool connected) = 0;
};
using IXmppClientEventsSubscription = tuva::ISubscriptionTo<IXmppClientEvents>;

// --- The product's own messages -----------------------------------------------------------------------

// Each message calls its handler at most once.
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

// Sends messages to one address, in order, when there is a connection. Releasing the channel silently drops
// messages that wait for a connection, and all later answers; a cancel handle keeps the channel alive.
// Handlers and `cancel` may be null.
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
