// Determines which product this installation replaced, and what that changed for the user.
#pragma once

#include "bl/core/product_id.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

// Values that the setup stored in the environment.
struct UpgradeOrigin {
    product_platform::ProductId product{};
    std::uint32_t major = 0, minor = 0;  // 0.0 if unknown
    std::uint32_t scenario = 0;
    bool useGdpr = false;

    bool IsKnown() const { return major != 0; }
    bool Is(std::uint32_t otherMajor, std::uint32_t otherMinor) const {
        return major == otherMajor && minor == otherMinor;
    }
    bool IsBefore(std::uint32_t otherMajor, std::uint32_t otherMinor) const {
        return std::pair(major, minor) < std::pair(otherMajor, otherMinor);
    }
};
UpgradeOrigin GetUpgradeOrigin(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

// For the running product.
product_platform::ProductId GetProductId(tuva::IServiceLocator& locator);
bool UsesUnifiedAppId(tuva::IServiceLocator& locator);

struct Localization {
    tuva::string8_t language;  // such as "sr-Latn-RS"
    tuva::string8_t customization;
};
Localization GetLocalization(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

// Returns whether the GDPR began to apply to the user's language after the previous version.
bool IsGdprCompatibilityChanged(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                const UpgradeOrigin& origin);

// Some languages have a notice in addition to the license agreement.
struct SeparateEulaNotice {
    bool supported = false;
    bool introduced = false;  // after the previous version
};
SeparateEulaNotice GetSeparateEulaNotice(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                         const UpgradeOrigin& origin);

bool IsPortalConnected(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

}  // namespace bl::product_update
