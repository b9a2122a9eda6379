// Carries over the settings of each user, and keeps parental restrictions linked to their applications.
#pragma once

#include "bl/migration/hips_settings.h"
#include "bl/migration/upgrade_context.h"
#include "ostrel/records/parental_control.h"

namespace bl::upgrade {

// --- Users

// Creates default settings for users that only the old profile has, because the copy fills in only existing
// users. Returns 3 if either profile has no settings for users.
ost::error_t ImportOldUserNames(tuva::IServiceLocator& locator, const ost::String& profileName,
                                UpgradeContext& old, ost::cProfileEx& root);
ost::error_t CreateDefaultUserSettings(tuva::IServiceLocator& locator, const ost::String& profileName,
                                       const UpgradeContext::Names& userNames, ost::cProfileEx& root);

bool IsDefaultUser(const ost::NamedRecord& item);
// An empty name means the default user, whose settings new users start with. Returns null if the settings are
// of another type, or can't be created.
ost::NamedRecord* GetOrCreateUserItem(ost::MultiUserSettings& settings, const ost::String& name);

// --- These trace failures, and never throw

// Upgrades settings from before version 19, which had fewer categories.
void UpgradeParCtlUrlCategories(tuva::IServiceLocator& locator, ost::cProfileEx& root);
// Repairs the settings of "hips", and updates the application IDs in the restrictions of "ParCtl".
void CoordinateHipsAppIds(tuva::IServiceLocator& locator, ost::cProfileEx& root);

}  // namespace bl::upgrade
