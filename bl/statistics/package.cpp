#include "bl/core/package.h"

#include "bl/statistics/additional_info.h"
#include "bl/statistics/browser_statistics.h"
#include "bl/statistics/feature_usage.h"
#include "bl/statistics/feature_usage_storage.h"
#include "bl/statistics/ipm_stat.h"
#include "bl/statistics/ipm_technical_usage.h"
#include "bl/statistics/reports.h"
#include "bl/statistics/scan_task_statistics.h"
#include "bl/statistics/uninstall_event.h"
#include "feature_usage_records.h"

namespace product_platform {
extern const ServiceObject kFeatureUsageStorage, kScanTaskStorage;
}

namespace bl::statistics {

using namespace product_platform;

extern const LogicRegistryRecord kApplicationVerifierController, kFeatureUsageStatistics, kIpmStatisticsLogic,
    kPrepareUninstallStatistics, kStatisticsLogic;
constexpr const LogicRegistryRecord* kLogics[] = {&kApplicationVerifierController, &kFeatureUsageStatistics,
                                                  &kIpmStatisticsLogic, &kPrepareUninstallStatistics,
                                                  &kStatisticsLogic};
extern const ServiceObject kVespZephAdditionalInfoProvider, kZephAdditionalInfoProvider;
const ServiceObject kObjects[] = {kFeatureUsageStorage, kScanTaskStorage, kVespZephAdditionalInfoProvider,
                                  kZephAdditionalInfoProvider};
extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records =
        tuva::kRecords<FeatureUsageStatisticsActions, FeatureUsageSettingsItem,
                       FeatureUsageStatisticsSettings, FeatureUsageViewStatistics, TaskStatisticsStoreItem,
                       TaskStatisticsStoreItems, ErrorInfo, DumpInfo, UserUrlChange, CommonInfo, LicInfo,
                       CertVerificationError, CertRevocationCheckError, HttpsError, ProductErrorInfo,
                       ProductDumpInfo, FeatureUsageKeyValue, FeatureUsageEvent,
                       packet::FeatureUsageStatistics, UiViewIdentity, ApplicationButton, ContentRead,
                       LicenseNotification, IpmStatisticRecord, PasswordEvent, SafeBrowserLaunch,
                       SafeBrowserFunnel, ZephMetaInformation, InstallEventBase, UninstallEvent>,
};

}  // namespace bl::statistics
