// What the user has agreed to.
#pragma once

#include "bl/agreements/agreement_ids.h"
#include "bl/agreements/agreements_manager.h"
#include "tuva/events.h"
#include "tuva/service_locator.h"

namespace bl::agreements {

using licensing::agreements::AgreementAcceptanceFact;

struct IAgreementFactRegisteredEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2A5B6F2F};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x4455ECDE};
    virtual tuva::result_t OnAgreementFactRegistered(const AgreementAcceptanceFact& fact) = 0;
};
using IAgreementFactRegisteredEventSubscription = tuva::ISubscriptionTo<IAgreementFactRegisteredEvent>;

struct IAgreementsService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D359518};
    virtual tuva::result_t SetAgreementAccepted(std::string_view agreement, bool accepted) = 0;
    virtual tuva::result_t IsAgreementAccepted(std::string_view agreement) = 0;  // 1: no
};

// Throws when there is no agreements service.
inline bool IsNamedAgreementAccepted(tuva::IServiceLocator& locator, std::string_view agreement) {
    return tuva::Get<IAgreementsService>(locator)->IsAgreementAccepted(agreement) == tuva::sOk;
}
inline bool IsEulaAccepted(tuva::IServiceLocator& locator) {
    return IsNamedAgreementAccepted(locator, kEula);
}

inline tuva::result_t SetEulaAccepted(tuva::IServiceLocator& locator) {
    tuva::InterfacePtr<IAgreementsService> service;
    const tuva::result_t found = tuva::GetInterfaceNoThrow(locator, service);
    return Failed(found) ? found : service->SetAgreementAccepted(kEula, true);
}

}  // namespace bl::agreements
