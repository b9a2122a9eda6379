// Completes the profiles before and after old settings are copied into them, and writes them to the task
// manager.
#pragma once

#include "bl/migration/product_settings_upgrader.h"
#include "bl/migration/upgrade_context.h"
#include "ostrel/records/profile.h"
#include "ostrel/task_manager.h"

namespace bl::upgrade {

// Ignores case, and finds children before the descendants of their siblings. An empty name matches any
// profile.
ost::cProfileEx* FindProfileByName(ost::cProfileEx& root, std::string_view name, bool includeRoot);
// Traces the reason if it returns null.
ost::Serializable* FindProfileSettings(tuva::IServiceLocator& locator, ost::cProfileEx& root,
                                       std::string_view name);

// --- Before the copy, which fills in only existing records

ost::error_t CreateUnchangedObjectsPlaceholders(tuva::IServiceLocator& locator, UpgradeContext& old,
                                                ost::cProfileEx& root);

// --- After the copy

// Disables parents unless one of their persistent children is enabled, but skips all siblings after an
// enabled child. Leaves "Protection" unchanged if it has no persistent children. Returns whether anything has
// changed.
bool ClearParentRunFlags(ost::cProfileEx& profile);
// Gives all settings the format version of a new record. Returns whether anything has changed.
bool RefreshSettingsFormatWord(ost::cProfileEx& profile);
// Gives descendants with a predefined level the current settings of that level.
void ResetNonCustomLevels(tuva::IServiceLocator& locator, ost::cProfileEx& profile, ost::ITaskManager& tasks);
// Copies the values that belong to this installation from the live profile "Product".
ost::error_t RefreshProductSettings(ost::cProfileEx& root, ost::ITaskManager& tasks, std::uint32_t mode);

// --- Writing. Both continue after a refused profile, and leave storing to the next flush.

// Skips descendants that aren't in `names`, with their branches.
void ApplyProfileConfigs(tuva::IServiceLocator& locator, ost::ITaskManager& tasks,
                         const ost::cProfileEx& profile, const std::set<ost::String>& names);
void ApplyScheduleSettings(tuva::IServiceLocator& locator, ost::ITaskManager& tasks,
                           const ost::cProfileEx& profile);

}  // namespace bl::upgrade
