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

struct AgreementInfo {
    licensing::agreements::AgreementDescription agreement;
    AgreementAcceptanceFact m_acceptanceFact;
    tuva::string16_t path;  // of its text; empty without one
};

struct AgreementAcceptance {
    tuva::string8_t id;
    bool accepted = false;
};

struct IAgreementsService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D359518};
    // Registers the staged answers to explicit agreements, anew at each call until they are cleared.
    virtual tuva::result_t RegisterScheduledAgreements() = 0;
    virtual tuva::result_t ScheduleRegisterAgreement(const AgreementAcceptanceFact& fact) = 0;
    virtual tuva::result_t GetAgreements(tuva::vector_t<AgreementInfo>& infos) = 0;
    // In its current version; other versions are revoked. 0x8000004C for an unknown one.
    virtual tuva::result_t SetAgreementAccepted(std::string_view agreement, bool accepted) = 0;
    // In any version; 1: no.
    virtual tuva::result_t IsAgreementAccepted(std::string_view agreement) = 0;
    virtual tuva::result_t GetAcceptedFact(std::string_view agreement, AgreementAcceptanceFact& fact) = 0;
    // Of the current version: 0 accepted, 1 refused, 0x8000006A not answered.
    virtual tuva::result_t GetAgreementState(std::string_view agreement) = 0;
    virtual tuva::result_t IsAgreementKnown(std::string_view agreement) = 0;  // 1: no
    virtual tuva::result_t SetAgreementVersionAccepted(std::string_view agreement, std::string_view version,
                                                       bool accepted) = 0;
    virtual tuva::result_t ClearScheduledAgreements() = 0;
    // For a user interface: one after the other, until one fails. The user has to confirm the revocation of
    // "Zeph" or "Marketing": 0x80000045 without that, and nothing changes.
    virtual tuva::result_t SetAgreementsAccepted(const tuva::vector_t<AgreementAcceptance>& answers) = 0;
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
