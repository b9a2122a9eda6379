// What can happen to an update. Whatever it was outside, here it is an event of the machines.
#pragma once

#include <atomic>
#include <functional>

#include "event_wait.h"
#include "setup_result.h"
#include "tuva/vector.h"
#include "version_content.h"

namespace bl::product_update {

struct GuiReady {};
struct OnStartup {
    bool startupFlag;  // the first start in this run of the system
};
struct SettingsChanged {};
struct InstallAllowed {
    bool allowed;
};
struct TracesEnabled {};
struct NtfSchedule {
    std::uint32_t id;
};
struct SilentBalloonMode {
    bool silent;
};
struct PaidNetwork {
    bool paid;
};
struct GoingToStop {};
struct MigrationTryStart {
    std::shared_ptr<std::atomic<tuva::result_t>> answer;
    EventWait::Pass waiting;
};

// --- The user

struct ProblemListUpdBtn {
    std::shared_ptr<std::atomic<tuva::result_t>> answer;
    EventWait::Pass waiting;
};
struct NewVerScreenUpdBtn {};
struct RemindMeLater {};

// --- The setup

struct VerCheckEvent {
    VersionContent content;
};
struct SetupDownloaded {};
struct DownloadFinished {
    std::uint32_t result;  // a DownloadStatus, or what the check of the setup says
    std::uint32_t detail;
};
struct InstallationLogs {
    tuva::vector_t<tuva::string16_t> paths;
};
struct InstStartSucceeded {
    std::uint32_t processId;
};
struct InstStartFailed {
    tuva::result_t result;
};
struct InstallFinished {
    bool wasSilent = false;  // it was this logic's own
    std::uint32_t errorCategory = SetupResult::kUnknown;
    bool retryNotCounted = false;
    bool retryBySchedule = false;
};
struct SbsEnableFinished {
    tuva::result_t result;
};
struct SbsDisableFinished {
    InstallFinished installation;
};

// What takes its turn between the others.
struct Work {
    std::function<void()> run;
};

}  // namespace bl::product_update
