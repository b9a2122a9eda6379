// Registers with the customer portal, using the account of another product on this machine.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

struct ITolkVespOtherProductRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x81B867F1};
    // Only starts to register. Returns 0x80000067 if already registered or registering, 0x80000045 if the
    // account was used before, and 0x8000004C if it isn't the offered one.
    virtual tuva::result_t RegisterWithOtherProductAccount(std::u16string_view accountId) = 0;
    // Excludes the account from future offers. Returns 1 if it was already marked.
    virtual tuva::result_t MarkAccountUsed(std::u16string_view accountId) = 0;
    // Returns 1 if none is known, and starts a search, which fires the event if it finds one.
    virtual tuva::result_t GetCompatibleProductAccount(tuva::string16_t& accountId) = 0;
};

struct ITolkVespOtherProductRegistrationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD0CA0C80}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnCompatibleProductFound(std::u16string_view accountId) = 0;
};
using ITolkVespOtherProductRegistrationEventsSubscription =
    tuva::ISubscriptionTo<ITolkVespOtherProductRegistrationEvents>;

// Optional; integration is supported without it.
struct IHuxVespIntegrationPolicy : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0BEFE216};
    virtual bool IsIntegrationUnsupported() = 0;
};

struct UsedAutoRegistrationCredentials {
    std::uint64_t userAccountHash = 0;
    TUVA_RECORD(UsedAutoRegistrationCredentials, 0xBAAA49B7, userAccountHash)
};
struct UsedAutoRegistrationCredentialsList {
    tuva::vector_t<UsedAutoRegistrationCredentials> usedCredentials;
    TUVA_RECORD(UsedAutoRegistrationCredentialsList, 0x644899BB, usedCredentials)
};
