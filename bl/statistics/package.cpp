#include "bl/core/package.h"

#include "bl/statistics/feature_usage_storage.h"
#include "bl/statistics/reports.h"
#include "bl/statistics/scan_task_statistics.h"

namespace product_platform {
extern const ServiceObject kFeatureUsageStorage, kScanTaskStorage;
}

namespace bl::statistics {

using namespace product_platform;

extern const ServiceObject kVespZephAdditionalInfoProvider;
const ServiceObject kObjects[] = {kFeatureUsageStorage, kScanTaskStorage, kVespZephAdditionalInfoProvider};
extern const Package kPackage{
    .objects = kObjects,
    .records =
        tuva::kRecords<FeatureUsageStatisticsActions, FeatureUsageSettingsItem,
                       FeatureUsageStatisticsSettings, FeatureUsageViewStatistics, TaskStatisticsStoreItem,
                       TaskStatisticsStoreItems, ErrorInfo, DumpInfo, UserUrlChange>,
};

}  // namespace bl::statistics
