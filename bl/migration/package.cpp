/*
 * Lists the logics, service objects, and record types of the migration component in a single
 * package object.
 */
#include "bl/core/package.h"

#include "bl/migration/disk_space_settings.h"
#include "bl/migration/windows_refresh.h"

namespace bl::migration {

using namespace product_platform;

extern const LogicRegistryRecord kInitModeResetter, kRestoreAfterWindowsRefresh, kPHandler,
    kSettingsControlFacade;
// Addresses of global objects are constant expressions, so this table is ready at compile time,
// regardless of the order in which source files initialize their objects.
constexpr const LogicRegistryRecord* kLogics[] = {&kInitModeResetter, &kRestoreAfterWindowsRefresh,
                                                  &kPHandler, &kSettingsControlFacade};

extern const ServiceObject kDiskSpaceSettingsUpgrader, kSystemUserIdUpgrader, kProductSettingsUpgrader;
const ServiceObject kObjects[] = {kDiskSpaceSettingsUpgrader, kSystemUserIdUpgrader,
                                  kProductSettingsUpgrader};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<DiskSpaceNotificationSettings, RestorableSettings>,
};

}  // namespace bl::migration
