// Whether the accepted agreements allow a feature: 0 yes, 1 no. A feature without a rule is not allowed.
// Asking is cheap, and never waits for a change to be stored.
#pragma once

#include "tuva/object.h"

namespace licensing::agreements {

// Without a sub-feature, its id is 0.
struct IFeatureAllowedChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9CF7B244};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};

struct IFeatureAllowedChecker2 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFE47376C};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId, std::uint32_t subId) = 0;
    // 1: there is no rule for it.
    virtual tuva::result_t HasAgreementRequirement(std::uint32_t featureId, std::uint32_t subId) = 0;
};

// The first one, under the ids by which other components know it.
struct IFeatureAllowedChecker3 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEAE8FA8A};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};
struct IFeatureAllowedChecker4 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE844274F};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};

}  // namespace licensing::agreements
