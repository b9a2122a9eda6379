// The events of the machines that control an update.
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
    bool startupFlag;  // the first start after a reboot or an installation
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

// --- User actions

struct ProblemListUpdBtn {
    std::shared_ptr<std::atomic<tuva::result_t>> answer;
    EventWait::Pass waiting;
};
struct NewVerScreenUpdBtn {};
struct RemindMeLater {};

// --- Announcements and setups

struct VerCheckEvent {
    VersionContent content;
};
struct SetupDownloaded {};
struct DownloadFinished {
    std::uint32_t result;  // a DownloadStatus, or the result of checking the setup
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
    bool wasSilent = false;  // a silent installation, started by this logic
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

// A function that runs in order with the other events.
struct Work {
    std::function<void()> run;
};

}  // namespace bl::product_update
