#include "bl/core/package.h"

#include "bl/updater/bases_rebuild_statistics.h"

namespace bl::updater {

using namespace product_platform;

extern const LogicRegistryRecord kCustomBuildInfo;
constexpr const LogicRegistryRecord* kLogics[] = {&kCustomBuildInfo};

extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<BasesRebuildStatistics>,
};

}  // namespace bl::updater
