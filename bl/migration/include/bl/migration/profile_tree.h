// Completes the tree of profiles after old settings were copied into it, and writes it to the task manager.
#pragma once

#include "bl/migration/product_settings_upgrader.h"
#include "bl/migration/upgrade_context.h"
#include "ostrel/records/profile.h"
#include "ostrel/task_manager.h"

namespace bl::upgrade {

// Without regard to case, a child before the descendants of its siblings. An empty name fits every profile.
ost::cProfileEx* FindProfileByName(ost::cProfileEx& root, std::string_view name, bool includeRoot);
// Traces why there are none.
ost::Serializable* FindProfileSettings(tuva::IServiceLocator& locator, ost::cProfileEx& root,
                                       std::string_view name);

// --- Before the copy, which only fills the records that are there

ost::error_t CreateUnchangedObjectsPlaceholders(tuva::IServiceLocator& locator, UpgradeContext& old,
                                                ost::cProfileEx& root);

// --- After it

// Switches a parent off unless one of its persistent children is on. True when anything has changed.
bool ClearParentRunFlags(ost::cProfileEx& profile);
// Gives all settings the format version of a fresh record. True when anything has changed.
bool RefreshSettingsFormatWord(ost::cProfileEx& profile);
// Descendants with a predefined level get what that level means now.
void ResetNonCustomLevels(tuva::IServiceLocator& locator, ost::cProfileEx& profile, ost::ITaskManager& tasks);
// Takes from the live "Product" what belongs to this installation and not to the old settings.
ost::error_t RefreshProductSettings(ost::cProfileEx& root, ost::ITaskManager& tasks, std::uint32_t mode);

// --- Writing. Both go on after a profile that is refused, and leave storing to the next flush.

// A descendant that isn't among the names is left out with its branch.
void ApplyProfileConfigs(tuva::IServiceLocator& locator, ost::ITaskManager& tasks,
                         const ost::cProfileEx& profile, const std::set<ost::String>& names);
void ApplyScheduleSettings(tuva::IServiceLocator& locator, ost::ITaskManager& tasks,
                           const ost::cProfileEx& profile);

}  // namespace bl::upgrade
