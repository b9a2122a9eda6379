#include "bl/core/package.h"

#include "bl/system/os_upgrade.h"

namespace bl::system {

using namespace product_platform;

extern const LogicRegistryRecord kConnectedStandby, kCrashControl, kFlushReportdb, kHungDetectorStatSender,
    kMemoryManager, kOsUpgrade, kRebootManager, kRestoreDriversLogic, kStartupMode,
    kTraceDataDirectoryContents;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kConnectedStandby, &kCrashControl,
    &kFlushReportdb,    &kHungDetectorStatSender,
    &kMemoryManager,    &kOsUpgrade,
    &kRebootManager,    &kRestoreDriversLogic,
    &kStartupMode,      &kTraceDataDirectoryContents,
};

extern const Package kPackage{.logics = kLogics, .records = tuva::kRecords<AdaptationFinished>};

}  // namespace bl::system
