// Handles upgrades of Windows under the installed product.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

inline constexpr tuva::ClassId kOsUpgradeClass{0x0D9520ED};

// Functions that begin with `Is` return 0 for yes and 1 for no.
struct IOsUpgrade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3C8548F8};
    // Always returns 1.
    virtual tuva::result_t IsAdaptationRequired() = 0;
    virtual tuva::result_t StartAdaptation() = 0;
    // Whether to tell the user that Windows is no longer supported.
    virtual tuva::result_t IsLimitedNotificationRequired() = 0;
    virtual tuva::result_t ResetLimitedNotification() = 0;
    virtual tuva::result_t IsSilentAdaptationRebootNeeded() = 0;
};

struct IOsUpgradeSetup : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB592F84B};
    // Sets whether to report that the product has adapted itself to the new system.
    virtual tuva::result_t EnableSystemAuditReport(bool enable) = 0;
};

// The balloon that replaces the report if the host writes none.
inline constexpr std::uint32_t kAdaptationFinishedNotification = 0x4002E;
struct AdaptationFinished {
    TUVA_RECORD(AdaptationFinished, 0x01297CF5)
};

}  // namespace product_platform
