#include "bl/core/package.h"

#include "bl/updater/auto_update.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/ruvedor_base.h"

namespace bl::updater {

using namespace product_platform;

extern const LogicRegistryRecord kCustomBuildInfo, kRuvedorBase, kUpdatableSettingsFilter, kUpdaterIdentity,
    kRebootAfterUpdate, kUpdateHistory, kTaskUpdateCategories, kComponentsUpdater, kUpdateController,
    kUpdateState, kAutoUpdate, kBasesHealthMonitor, kLegacyEventSinkStub;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kCustomBuildInfo,      &kRuvedorBase,       &kUpdatableSettingsFilter,
    &kUpdaterIdentity,      &kRebootAfterUpdate, &kUpdateHistory,
    &kTaskUpdateCategories, &kComponentsUpdater, &kUpdateController,
    &kUpdateState,          &kAutoUpdate,        &kBasesHealthMonitor,
    &kLegacyEventSinkStub,
};
extern const ServiceObject kHardcodedSourcesProvider;
const ServiceObject kObjects[] = {kHardcodedSourcesProvider};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<AutoUpdateSettings, BasesRebuildStatistics, RuvedorData>,
};

}  // namespace bl::updater
