// Registration in the customer portal with the account of another product on this machine.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

struct ITolkVespOtherProductRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x81B867F1};
    // Only begins. 0x80000067: the product is registered; 0x80000045: the account was used before;
    // 0x8000004C: it isn't the one that is offered.
    virtual tuva::result_t RegisterWithOtherProductAccount(std::u16string_view accountId) = 0;
    // It is never offered again. 1: it was so already.
    virtual tuva::result_t MarkAccountUsed(std::u16string_view accountId) = 0;
    // 1: none is known; a search begins, and the event tells what it finds.
    virtual tuva::result_t GetCompatibleProductAccount(tuva::string16_t& accountId) = 0;
};

struct ITolkVespOtherProductRegistrationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD0CA0C80}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnCompatibleProductFound(std::u16string_view accountId) = 0;
};
using ITolkVespOtherProductRegistrationEventsSubscription =
    tuva::ISubscriptionTo<ITolkVespOtherProductRegistrationEvents>;

// Nobody has to serve it.
struct IHuxVespIntegrationPolicy : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0BEFE216};
    virtual bool IsIntegrationUnsupported() = 0;  // the two products are customised differently
};

struct UsedAutoRegistrationCredentials {
    std::uint64_t userAccountHash = 0;
    TUVA_RECORD(UsedAutoRegistrationCredentials, 0xBAAA49B7, userAccountHash)
};
struct UsedAutoRegistrationCredentialsList {
    tuva::vector_t<UsedAutoRegistrationCredentials> usedCredentials;
    TUVA_RECORD(UsedAutoRegistrationCredentialsList, 0x644899BB, usedCredentials)
};
