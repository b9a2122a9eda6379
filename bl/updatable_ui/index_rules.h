// Checks whether an update may be applied to this installation.
#pragma once

#include <functional>

#include "bl/core/lifecycle.h"
#include "bl/statistics/feature_usage.h"
#include "update_index.h"

namespace bl::updatable_ui {

inline constexpr char16_t kInstallTypeRule[] = u"InstallType", kStartupTypeRule[] = u"StartupType",
                          kAnyValue[] = u"Any";

// Reason for the installation: named as in rules, and numbered as in InstallReason except for Any.
enum class InstallType : std::uint32_t {
    Install = 0,
    Upgrade = 1,
    Reinstall = 2,
    TotalForceUpgrade = 3,
    Migration = 4,
    Any = 5,  // unknown, because this isn't the first run after the installation
};

struct Circumstances {
    InstallType installType = InstallType::Any;
    product_platform::StartupType startupType = product_platform::StartupType::Unknown;
    std::function<product_platform::ViewAge(std::string_view feature)> getLastUse;
};

// Returns false and the reason if the update isn't for this installation. Throws on unknown rules or values.
bool CheckRules(const UpdateIndex& index, const Circumstances& now, tuva::string16_t& error);

}  // namespace bl::updatable_ui
