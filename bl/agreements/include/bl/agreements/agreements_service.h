// The user's answers to agreements.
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
    tuva::string16_t path;  // of the agreement's text; may be empty
};

struct AgreementAcceptance {
    tuva::string8_t id;
    bool accepted = false;
};

struct IAgreementsService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D359518};
    // Registers the staged answers to explicit agreements, again at each call until they are cleared.
    virtual tuva::result_t RegisterScheduledAgreements() = 0;
    virtual tuva::result_t ScheduleRegisterAgreement(const AgreementAcceptanceFact& fact) = 0;
    virtual tuva::result_t GetAgreements(tuva::vector_t<AgreementInfo>& infos) = 0;
    // Registers the answer to the current version, and revokes other versions. Returns 0x8000004C if the
    // agreement is unknown.
    virtual tuva::result_t SetAgreementAccepted(std::string_view agreement, bool accepted) = 0;
    // Returns 1 if no version is accepted.
    virtual tuva::result_t IsAgreementAccepted(std::string_view agreement) = 0;
    virtual tuva::result_t GetAcceptedFact(std::string_view agreement, AgreementAcceptanceFact& fact) = 0;
    // For the current version: 0 if accepted, 1 if refused, 0x8000006A if not answered.
    virtual tuva::result_t GetAgreementState(std::string_view agreement) = 0;
    virtual tuva::result_t IsAgreementKnown(std::string_view agreement) = 0;  // returns 1 if not
    virtual tuva::result_t SetAgreementVersionAccepted(std::string_view agreement, std::string_view version,
                                                       bool accepted) = 0;
    virtual tuva::result_t ClearScheduledAgreements() = 0;
    // For user interfaces. Registers the answers in order until one can't be registered. If revoking "Zeph"
    // or "Marketing" isn't approved, returns 0x80000045 and changes nothing.
    virtual tuva::result_t SetAgreementsAccepted(const tuva::vector_t<AgreementAcceptance>& answers) = 0;
};

// Throws if there is no agreements service.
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
