// Carries over what is set for each user, and keeps parental restrictions on their applications.
#pragma once

#include "bl/migration/hips_settings.h"
#include "bl/migration/upgrade_context.h"
#include "ostrel/records/parental_control.h"

namespace bl::upgrade {

// --- Users

// Before the copy, which only fills the users that are there: gives the profile default settings for each
// user of the old one. 3 when either has no users to speak of.
ost::error_t ImportOldUserNames(tuva::IServiceLocator& locator, const ost::String& profileName,
                                UpgradeContext& old, ost::cProfileEx& root);
ost::error_t CreateDefaultUserSettings(tuva::IServiceLocator& locator, const ost::String& profileName,
                                       const UpgradeContext::Names& userNames, ost::cProfileEx& root);

bool IsDefaultUser(const ost::NamedRecord& item);
// No name is the default user, whose settings a new one starts with. Null when the user's settings are of
// another type, or can't be made.
ost::NamedRecord* GetOrCreateUserItem(ost::MultiUserSettings& settings, const ost::String& name);

// --- These two trace what goes wrong, and never throw

// For settings before version 19, whose categories were coarser.
void UpgradeParCtlUrlCategories(tuva::IServiceLocator& locator, ost::cProfileEx& root);
// Repairs the settings of "hips", and lets the restrictions of "ParCtl" follow the new ids.
void CoordinateHipsAppIds(tuva::IServiceLocator& locator, ost::cProfileEx& root);

}  // namespace bl::upgrade
