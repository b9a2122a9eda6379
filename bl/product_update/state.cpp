#include "bl/product_update/state.h"

#include <iterator>

#include "tuva/text.h"

namespace bl::product_update {

tuva::string8_t ProductUpdateStateName(ProductUpdateState state) {
    constexpr const char* kNames[] = {
        "WaitForNewVersion",
        "WaitFirstNtfSchedule",
        "WaitRemindLaterSchedule",
        "DownloadDistrSilent",
        "ShowNewVersion",
        "WaitSilentInstRes",
        "Disabled",
        "WaitReloadDistrSchedule",
        "WaitInteractInstRes",
        "Stage1Finished",
        "Stage1Failed",
        "WaitConflictTasks",
        "WaitStartInstall",
        "WaitStartDownload",
        "Stopped",
        "WaitShowNewVersion",
        "WaitSbsEnabled",
        "Stage1FailedWaitSbs",
        "CheckNeedStartDownloadImmediately",
        "Stat_SuccessInstallWaitReboot",
        "Stat_SuccessIntallWaitUninstall",
        "Stat_LaunchedOnNewVersion",
    };
    const auto index = static_cast<std::uint32_t>(state);
    const char* const name = index < std::size(kNames) ? kNames[index] : "Unexpected ProductUpdateState";
    return tuva::string8_t(name) + " (" + tuva::ToString(index) + ")";
}

}  // namespace bl::product_update
