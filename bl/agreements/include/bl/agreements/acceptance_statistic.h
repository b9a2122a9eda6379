// The user's answers, as statistics for the reputation network.
#pragma once

#include "tuva/structure.h"

struct IZephAdditionalInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9D19ED4C};
    // Returns the serialized record of this type. Only 0 means that `bytes` was set.
    virtual tuva::result_t GetAdditionalInfo(tuva::SerId requestId, tuva::vector_t<std::uint8_t>& bytes) = 0;
};

namespace licensing::agreements {

struct AcceptanceFact {
    tuva::string8_t agreementId;
    tuva::string8_t version;
    bool accepted = false;
    tuva::DateTime factModificationTime;  // 0 if the user has never answered
    TUVA_RECORD(AcceptanceFact, 0xB9ED0449, agreementId, version, accepted, factModificationTime)
};
struct AgreementAcceptanceStatistic {
    tuva::vector_t<AcceptanceFact> acceptanceFacts;
    TUVA_RECORD(AgreementAcceptanceStatistic, 0x1413AB69, acceptanceFacts)
};

}  // namespace licensing::agreements
