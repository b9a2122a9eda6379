#include "bl/core/package.h"

#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/ruvedor_base.h"

namespace bl::updater {

using namespace product_platform;

extern const LogicRegistryRecord kCustomBuildInfo, kRuvedorBase, kUpdatableSettingsFilter;
constexpr const LogicRegistryRecord* kLogics[] = {&kCustomBuildInfo, &kRuvedorBase,
                                                  &kUpdatableSettingsFilter};

extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<BasesRebuildStatistics, RuvedorData>,
};

}  // namespace bl::updater
