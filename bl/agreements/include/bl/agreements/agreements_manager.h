// The agreements that there are, and the record of the user's answers to them.
#pragma once

#include "tuva/datetime.h"
#include "tuva/vector.h"

namespace licensing::agreements {

struct AgreementDescription {
    tuva::string8_t id;
    tuva::string8_t version;
    tuva::string8_t type;
};

struct AgreementAcceptanceFact {
    tuva::string8_t agreementId;
    tuva::DateTime modificationTime;  // 0: the user has never answered
    bool accepted = false;
    tuva::string8_t version;
};

struct IAgreementsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6FB48615};
    virtual tuva::result_t GetAgreements(tuva::vector_t<AgreementDescription>& agreements) = 0;
    virtual tuva::result_t GetAuxiliaryAgreements(tuva::vector_t<AgreementDescription>& agreements) = 0;
    virtual tuva::result_t GetAllAcceptanceFacts(tuva::vector_t<AgreementAcceptanceFact>& facts) = 0;
};

}  // namespace licensing::agreements
