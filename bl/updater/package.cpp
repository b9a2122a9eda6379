#include "bl/core/package.h"

#include "bl/updater/bases_rebuild_statistics.h"

namespace bl::updater {

using namespace product_platform;

extern const Package kPackage{
    .records = tuva::kRecords<BasesRebuildStatistics>,
};

}  // namespace bl::updater
