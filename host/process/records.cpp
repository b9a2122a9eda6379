#include "records.h"

#include "bl/core/browser_info.h"
#include "bl/core/feature_usage_storage.h"
#include "bl/core/scan_task_statistics.h"
#include "bl/vpn_features/product_settings.h"
#include "tuva/service_settings.h"
#include "tuva/version_info.h"

namespace host {
namespace {

template <class... Records>
std::vector<const tuva::SerObjDescriptor*> DescriptorsOf() {
    return {&tuva::DescriptorOf<Records>()...};
}

}  // namespace

std::vector<const tuva::SerObjDescriptor*> KnownRecords() {
    using namespace product_platform;
    return DescriptorsOf<tuva::Version, BrowserInfo, FeatureUsageStatisticsActions, FeatureUsageSettingsItem,
                         FeatureUsageStatisticsSettings, FeatureUsageViewStatistics, TaskStatisticsStoreItem,
                         TaskStatisticsStoreItems, vesp::ProductSettings, tuva::UpdaterFacadeSettings>();
}

}  // namespace host
