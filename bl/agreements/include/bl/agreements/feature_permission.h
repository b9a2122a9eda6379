// Checks whether the accepted agreements allow a feature: 0 if so, 1 if not or if it never had a rule. Checks
// are fast, and never wait for storage.
#pragma once

#include "tuva/object.h"

namespace licensing::agreements {

// Without `subId`, it is 0.
struct IFeatureAllowedChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9CF7B244};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};

struct IFeatureAllowedChecker2 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFE47376C};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId, std::uint32_t subId) = 0;
    // Returns 1 if there is no rule.
    virtual tuva::result_t HasAgreementRequirement(std::uint32_t featureId, std::uint32_t subId) = 0;
};

// The first interface, under other IDs.
struct IFeatureAllowedChecker3 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEAE8FA8A};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};
struct IFeatureAllowedChecker4 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE844274F};
    virtual tuva::result_t IsFeatureAllowed(std::uint32_t featureId) = 0;
};

}  // namespace licensing::agreements
