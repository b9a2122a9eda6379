// The vendor's announcement of a new product version.
#pragma once

#include "tuva/structure.h"

namespace ipm {

struct VerCheck {
    tuva::string8_t contentId;
    bool disableShow = false;
    std::uint32_t appIdTo = 0;
    tuva::string16_t newVersion;  // "21.27.0.1"
    tuva::string16_t distributiveUrl;
    tuva::string16_t distributiveExecutionArguments;
    tuva::string16_t newProductNameInternal;
    std::uint32_t loadBalance = 0;   // days over which installations spread their first notification
    std::uint32_t remindInDays = 0;  // 0: the product's default
    bool skipEulaAcceptance = false;
    bool useSettingsFromInstalledVersion = true;
    TUVA_RECORD(VerCheck, 0x7B173423, contentId, disableShow, appIdTo, newVersion, distributiveUrl,
                distributiveExecutionArguments, newProductNameInternal, loadBalance, remindInDays,
                skipEulaAcceptance, useSettingsFromInstalledVersion)
};

}  // namespace ipm
