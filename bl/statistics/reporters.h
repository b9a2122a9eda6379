// The statistics logic's reports to the vendor, each kind in its own source file. Thread-safe; they send on
// the calling thread.
#pragma once

#include <set>

#include "error_events.h"

namespace ost {
struct cProfileBase;
}
namespace updater {
struct BasesRebuildStatistics;
}
namespace product_platform {
struct IFeatureUsageControlFactory;
}

namespace bl::statistics {

struct SafeBrowserLaunchInfo;

// Reports new product states.
class StateReporter {
public:
    StateReporter(const product_platform::LogicBase& logic, ErrorEvents& events)
        : logic_(logic), events_(events) {}
    void Process();

private:
    tuva::vector_t<tuva::string8_t> TakeNewStates();
    bool IsWorthAReport(std::string_view state) const;

    const product_platform::LogicBase& logic_;
    ErrorEvents& events_;
    std::mutex mutex_;
    std::set<tuva::string8_t> known_;
};

// Reports each failed task once, until it runs again.
class TaskReporter {
public:
    explicit TaskReporter(ErrorEvents& events) : events_(events) {}
    void OnStateChanged(const ost::cProfileBase& profile);

private:
    ErrorEvents& events_;
    std::mutex mutex_;
    std::set<tuva::string16_t> reported_;
};

// Reports completed runs and certain errors of the updater, and notes its dates.
class UpdaterReporter {
public:
    UpdaterReporter(const product_platform::LogicBase& logic, ErrorEvents& events)
        : logic_(logic), events_(events) {}
    void Enable(bool enabled) { enabled_ = enabled; }  // affects only the reports
    tuva::result_t OnMessage(const updater::BasesRebuildStatistics& message);

private:
    void ReportErrorCode(std::uint32_t code);

    const product_platform::LogicBase& logic_;
    ErrorEvents& events_;
    std::atomic<bool> enabled_ = true;
};

// Reports crashes from before the last update and from the day after it. Without any update, reports none.
class CrashReporter {
public:
    CrashReporter(const product_platform::LogicBase& logic, ErrorEvents& events)
        : logic_(logic), events_(events) {}
    tuva::result_t OnNewDump(const tuva::string16_t& process, const tuva::string16_t& module, bool kernelDump,
                             tuva::DateTime dumpTime, tuva::DateTime lastUpdate);

private:
    const product_platform::LogicBase& logic_;
    ErrorEvents& events_;
};

// Reports events of the secure browser.
class BrowserReporter {
public:
    using Usage = std::function<product_platform::IFeatureUsageControlFactory&()>;

    BrowserReporter(const product_platform::LogicBase& logic, ErrorWatchCache& errorWatch, Usage usage)
        : logic_(logic), errorWatch_(errorWatch), usage_(std::move(usage)) {}

    tuva::result_t SendUrlChange(std::string_view url, std::string_view referer, UserUrlChange change) const;
    tuva::result_t SendLaunch(const SafeBrowserLaunchInfo& info) const;
    void RecordUsage(const char* funnel, bool succeeded) const;

private:
    bool IsInBases(std::string_view url) const;

    const product_platform::LogicBase& logic_;
    ErrorWatchCache& errorWatch_;
    const Usage usage_;
};

}  // namespace bl::statistics
