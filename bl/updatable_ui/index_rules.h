// Where an update may be applied.
#pragma once

#include <functional>

#include "bl/core/lifecycle.h"
#include "bl/statistics/feature_usage.h"
#include "update_index.h"

namespace bl::updatable_ui {

inline constexpr char16_t kInstallTypeRule[] = u"InstallType", kStartupTypeRule[] = u"StartupType",
                          kAnyValue[] = u"Any";

// How the product came to this machine. The first ones are the numbers of the installation's reasons.
enum class InstallType : std::uint32_t {
    Install = 0,
    Upgrade = 1,
    Reinstall = 2,
    TotalForceUpgrade = 3,
    Migration = 4,
    Any = 5,  // not known in this run
};

struct Circumstances {
    InstallType installType = InstallType::Any;
    product_platform::StartupType startupType = product_platform::StartupType::Unknown;
    std::function<product_platform::ViewAge(std::string_view feature)> getLastUse;
};

// False, with the reason, when the update is not for this installation. Throws for a rule that it doesn't
// know.
bool CheckRules(const UpdateIndex& index, const Circumstances& now, tuva::string16_t& error);

}  // namespace bl::updatable_ui
