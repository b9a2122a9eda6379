// Settings of the agreements manager.
#pragma once

#include "bl/agreements/agreements_manager.h"

namespace licensing::agreements {

inline constexpr tuva::ClassId kAgreementsManagerClass{0x363CDEE0};
inline constexpr tuva::ClassId kAgreementsSettingsUpgraderClass{0x98010B85};
inline constexpr char16_t kAgreementsManagerName[] = u"AgreementsManager";

// All of these must be accepted.
struct AgreementAlternative {
    tuva::vector_t<tuva::string8_t> agreementIds;    // current versions; used only if the other list is empty
    tuva::vector_t<AgreementKey> agreementVersions;  // an empty version means any version
    TUVA_RECORD(AgreementAlternative, 0x43FFF60B, agreementIds, agreementVersions)
};

struct FeatureRequirementRule {
    std::uint32_t featureId = 0;
    tuva::vector_t<AgreementAlternative> alternatives;  // one is enough; if empty, the feature is allowed
    std::uint32_t subId = 0;
    TUVA_RECORD(FeatureRequirementRule, 0x43FFF60C, featureId, alternatives, subId)
};

struct AgreementsManagerSettings {
    tuva::vector_t<AgreementDescription> agreements;
    // Only the first rule for a feature applies.
    tuva::vector_t<FeatureRequirementRule> featureRules, featureRules2, featureRules3, featureRules4;
    tuva::vector_t<AgreementDescription> auxiliaryAgreements;
    std::uint32_t statisticsSendLimit = 0;  // how often each record of the history is sent; 0: one try
    TUVA_RECORD(AgreementsManagerSettings, 0x43FFF608, agreements, featureRules, featureRules2, featureRules3,
                featureRules4, auxiliaryAgreements, statisticsSendLimit)
};

// Init and ResetSettings return 0x8000004B and change nothing if a version is empty or a rule has an unknown
// agreement.
struct IAgreementsManagerInit : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x869F8511};
    virtual tuva::result_t Init(const AgreementsManagerSettings* settings) = 0;
};
struct IAgreementsManagerReset : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x599793EB};
    // If answered agreements are missing now, notifies subscribers that they aren't accepted.
    virtual tuva::result_t ResetSettings(const AgreementsManagerSettings* settings) = 0;
};

}  // namespace licensing::agreements
