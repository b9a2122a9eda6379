// Moves an anonymous registration in the portal to a customer's account.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

// One function of the callback is called when the move ends, unless the product stops.
struct IDeanonymizationResultCallback : tuva::IObject {
    virtual tuva::result_t OnFailed(tuva::result_t result) = 0;
    virtual tuva::result_t OnSucceeded(std::u16string_view ownerId) = 0;
};
struct IAnonymousIdDeanonymizationCallback : tuva::IObject {
    virtual tuva::result_t OnFailed(tuva::result_t result) = 0;
    virtual tuva::result_t OnSucceeded() = 0;
};

// Both return 0x80000063, without a callback, if a move is running or the product stops.
struct ITolkFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x519386ED};
    virtual tuva::result_t ProcessDeanonymization(std::string_view token,
                                                  IDeanonymizationResultCallback* callback) = 0;
    virtual tuva::result_t ProcessDeanonymizationByAnonymousId(
        std::string_view anonymousId, IAnonymousIdDeanonymizationCallback* callback) = 0;
};

// Also fired for moves that the portal requests.
struct ITolkFacadeEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF160582A};
    static constexpr tuva::InterfaceId kIid = tuva::operator^(kSubscriptionIid, tuva::kSubscriptionBits);
    virtual tuva::result_t OnOperationStarted() = 0;  // can be repeated during a move
    virtual tuva::result_t OnOperationFinished(tuva::result_t result) = 0;
};
using ITolkFacadeEventsSubscription = tuva::ISubscriptionTo<ITolkFacadeEvents>;

// The balloon after a move that the portal requested.
struct ConnectedByXmpp {
    static constexpr std::uint32_t kNotificationId = 0x40043;
    tuva::string16_t accountId;
    TUVA_RECORD(ConnectedByXmpp, 0x8CCDC90B, accountId)
};

}  // namespace product_platform
