// The agreements, and the user's answers to them.
#pragma once

#include "bl/agreements/agreement_fact.h"

namespace licensing::agreements {

struct AgreementDescription {
    tuva::string8_t id;
    tuva::string8_t version;
    tuva::string8_t type;  // "explicit": text files are named by version, and a setup can stage an answer
    TUVA_RECORD(AgreementDescription, 0x43FFF609, id, version, type)
};

struct AgreementKey {
    tuva::string8_t id;
    tuva::string8_t version;
    TUVA_RECORD(AgreementKey, 0x43FFF60A, id, version)
};

struct AgreementAcceptanceFact {
    tuva::string8_t agreementId;
    tuva::DateTime modificationTime;  // 0 if the user has never answered
    bool accepted = false;
    tuva::string8_t version;
};

enum class AgreementState : std::uint32_t { NotAccepted = 0 /* no answer yet */, Accepted = 1, Rejected = 2 };

struct AcceptanceFactInfo {
    tuva::string8_t agreementId;
    tuva::string8_t version;
    tuva::DateTime modificationTime;
    AgreementState state = AgreementState::NotAccepted;
};

// An agreement can have several versions. The current one is the first that isn't auxiliary. Lists are sorted
// by ID; those of facts contain all versions, answered or not.
struct IAgreementsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6FB48615};
    static constexpr std::uint32_t kFailureBit = 0x80000000;
    virtual tuva::result_t GetAgreements(tuva::vector_t<AgreementDescription>& agreements) = 0;
    virtual tuva::result_t GetAuxiliaryAgreements(tuva::vector_t<AgreementDescription>& agreements) = 0;
    // Both return 0x80000046 and change nothing if one agreement is unknown. If writing to disk fails, the
    // facts apply at least until the stop, and the result is the failure without its highest bit.
    virtual tuva::result_t RegisterAcceptanceFact(const AgreementAcceptanceFact& fact) = 0;
    virtual tuva::result_t RegisterAcceptanceFacts(const tuva::vector_t<AgreementAcceptanceFact>& facts) = 0;
    // Both return 0x8000004C for an unknown agreement. A key needs its version.
    virtual tuva::result_t GetAcceptanceFact(std::string_view agreementId, AgreementAcceptanceFact& fact) = 0;
    virtual tuva::result_t GetAcceptanceFact(const AgreementKey& key, AgreementAcceptanceFact& fact) = 0;
    virtual tuva::result_t GetAllAcceptanceFacts(tuva::vector_t<AgreementAcceptanceFact>& facts) = 0;
    virtual tuva::result_t GetAllAcceptanceFactInfos(tuva::vector_t<AcceptanceFactInfo>& infos) = 0;
};

// The same facts, for in-product messages and for other servers.
struct IAgreementFactsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBC641AAD};
    virtual tuva::result_t GetAgreementFacts(tuva::vector_t<bl::agreements::AgreementFact>& facts) = 0;
};
struct IUserAgreementsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11875CA6};
    virtual tuva::result_t GetAllUserAgreements(tuva::vector_t<bl::agreements::AgreementFact>& facts) = 0;
};

struct IAgreementsStatisticsSender : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAD548409};
    // Doesn't fail if the transport rejects a record, but keeps it for the next call unless
    // `statisticsSendLimit` is 0.
    virtual tuva::result_t SendAgreementsStatistics() = 0;
};

}  // namespace licensing::agreements
