// Where the update of the product stands.
#pragma once

#include "tuva/string.h"

namespace bl::product_update {

// Stored and sent by their numbers.
enum class ProductUpdateState : std::uint32_t {
    WaitForNewVersion = 0,
    WaitFirstNtfSchedule = 1,
    WaitRemindLaterSchedule = 2,
    DownloadDistrSilent = 3,
    ShowNewVersion = 4,
    WaitSilentInstRes = 5,
    Disabled = 6,
    WaitReloadDistrSchedule = 7,
    WaitInteractInstRes = 8,
    Stage1Finished = 9,
    Stage1Failed = 10,
    WaitConflictTasks = 11,
    WaitStartInstall = 12,
    WaitStartDownload = 13,
    Stopped = 14,  // never stored
    WaitShowNewVersion = 15,
    WaitSbsEnabled = 16,
    Stage1FailedWaitSbs = 17,
    CheckNeedStartDownloadImmediately = 18,
    // Only in statistics.
    Stat_SuccessInstallWaitReboot = 19,
    Stat_SuccessIntallWaitUninstall = 20,
    Stat_LaunchedOnNewVersion = 21,
};

// With its number, for traces: "Disabled (6)".
tuva::string8_t ProductUpdateStateName(ProductUpdateState state);

}  // namespace bl::product_update
