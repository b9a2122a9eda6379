// States of the update to a new version.
#pragma once

#include <iterator>

#include "tuva/text.h"

namespace bl::product_update {

// The numbers are stored and sent.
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
    // Used only in statistics.
    Stat_SuccessInstallWaitReboot = 19,
    Stat_SuccessIntallWaitUninstall = 20,
    Stat_LaunchedOnNewVersion = 21,
};

// Returns the name with its number for traces, such as "Disabled (6)".
inline tuva::string8_t ProductUpdateStateName(ProductUpdateState state) {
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
