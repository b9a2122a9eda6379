// Manages the files for error reports: announces new dumps, lists and sends files, and removes old ones.
//
// `generalLock_` guards the waiting callbacks and the pointer to the current settings. It isn't held while
// files are processed.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/core/scheduler.h"
#include "bl/core/serialization.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/security/secure_desktop.h"
#include "send_launcher.h"
#include "send_requests.h"
#include "support_archive.h"
#include "tuva/expect.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/sync.h"

namespace bl::error_reports {
namespace {

using namespace product_platform;
using namespace report_file_type;
using namespace std::chrono_literals;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;

using Subscribers = tuva::EventSource<IErrorReportingEventsSubscription>;
using Callback = tuva::InterfacePtr<IReportFilesCallback>;
using Operation = tuva::InterfacePtr<IOperationHandle>;
using Launcher = tuva::InterfacePtr<ErrorReportingSendLauncher>;

// `OnScheduledEvent` tells the two schedules apart by these numbers.
constexpr std::uint32_t kCheckNewDumps = 0x31AC85DB;
constexpr std::uint32_t kRemoveOldReportFiles = 0x938F52BC;

// New files of these types trigger an offer. Traces and the types below are merely added to one.
constexpr std::uint32_t kCrashes = Dump | SystemCrashDump | PerformanceTrace;
constexpr std::uint32_t kAlwaysOffered = ReportArchiveFile | DumpWriterLog;
constexpr std::uint64_t kOfferedSizeLimit = 0x40000000;  // estimated size after packing

constexpr int kFeedbackAttempts = 3;
constexpr std::uint32_t kFeedbackPauseMs = 1000;

void Answer(IReportFilesCallback& callback, ReportFilesKind kind, const CollectedFiles& files) {
    tuva::Check(callback.OnReportFiles(kind, {files.begin(), files.end()}));
}

// `SendInstallerLogs` has no caller to inform, but the sender takes a callback.
struct NoListener final : tuva::Implements<ISendReportsCallback> {
    result_t OnSendResult(SendResult) override { return tuva::sOk; }
    result_t OnSendProgress(std::uint32_t) override { return tuva::sOk; }
    result_t OnSendStageChanged(SendStage) override { return tuva::sOk; }
};

// Works on a `ReportFiles` object that is const once built. `Initialize` swaps in a new one, while
// tasks that already run finish with the one they fetched. Searches for callers run later as
// tasks. Sends belong to whoever holds their launcher: the caller, or this class for installer
// logs.
class ErrorReportingLogic final
    : public Logic<ErrorReportingLogic, ManagedByHost, WithPipeline,
                   Requires<IBl, IBalloonSilentMode, IScheduler, IProductHotfix>,
                   Serves<IInstallerLogsReporter>,
                   Publishes<IErrorReporting, IErrorReports, IFeedbackReports, Subscribers>,
                   CreatedBy<IStartupDelayedEvent, IGoingToStopEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kErrorReportingClass;
    static constexpr char kName[] = "ErrorReportingLogic";

    explicit ErrorReportingLogic(Context context) : Logic(std::move(context)) {
        tuva::Check(goingToStop_.Create(false));
    }

    // Releases the callbacks, because they may hold this logic.
    void Shutdown() override {
        // Comes first, so that feedback tasks stop waiting and the installer logs' send ends
        // before the base class shuts down.
        std::ignore = OnGoingToStop();
        Logic::Shutdown();
        // Comes last, because `CheckNewDumps` adds no callbacks once the logic is stopping.
        // Emptying the list earlier could miss one.
        TakeCallbacks();
    }

    result_t Initialize(const ErrorReportingSettings* settings) override {
        if (!tuva::Expect(tracer(), settings != nullptr, "settings")) return tuva::eInvalidArgument;
        return Guarded([&] {
            // Built before the lock is taken, which keeps the lock short. If this throws, the
            // previous settings stay in use.
            const auto files = std::make_shared<const ReportFiles>(tracer(), environment(), *settings);
            TUVA_TRACE(tracer(), 700)
                << "Constructed with settings: "
                << Formatted{{&files->settings(), &tuva::DescriptorOf<ErrorReportingSettings>()}};
            std::scoped_lock lock(generalLock_);
            files_ = files;
        });
    }

    // --- Finding, packing, and removing files

    result_t CheckNewDumps(IReportFilesCallback* callback) override {
        if (!callback) return tuva::eInvalidArgument;
        return Guarded([&] {
            // Returns before the callback is stored, so a skipped check won't call it later.
            if (Get<IBl>().IsInitMode() || Get<IBalloonSilentMode>().IsSilent()) {
                TUVA_TRACE(tracer(), 700) << "Skip check";
                return tuva::sFalse;
            }
            {
                // The callback must be stored before the schedule is added: with no delay, the
                // event may come at once, and `CheckDumps` answers just the callbacks it finds
                // then.
                std::scoped_lock lock(generalLock_);
                if (!IsStopping()) callbacks_.emplace_back(callback);  // after the stop, nothing releases it
            }
            TUVA_TRACE(tracer(), 700) << "Waiting for internet available...";
            return Get<IScheduler>().Add(
                Schedule(kCheckNewDumps, "CheckNewDumps").OnceAfter(0s).WhenOnline());
        });
    }

    result_t GetReportFiles(IReportFilesCallback* callback) override {
        // Starts at the general minimum time instead of the last shown date, so files that the
        // user has already seen are included. The size limit for offers doesn't apply.
        return AnswerLater(callback, ReportFilesKind::AllFiles, [](const ReportFiles& files) {
            return files.CollectReportFiles(kCrashes | Trace | kAlwaysOffered, files.GetReportFilesMinTime());
        });
    }

    result_t GetFeedbackTraces(IReportFilesCallback* callback) override {
        return AnswerLater(callback, ReportFilesKind::FeedbackTraces, [this](const ReportFiles& files) {
            CollectedFiles traces;
            for (int attempt = 0; attempt < kFeedbackAttempts && traces.empty() && !IsStopping(); ++attempt) {
                // Waits before the first search, too, so the answer takes at least about a second
                // unless the stop interrupts it. After three searches without a result, the
                // callback gets an empty list.
                std::ignore = goingToStop_.Wait(kFeedbackPauseMs);
                traces = files.CollectReportFiles(Trace, files.GetReportFilesMinTime());
            }
            return traces;
        });
    }

    result_t MarkReportFilesShown() override {
        // `CheckDumps` looks for files from this time on, so what exists now isn't offered as new
        // again.
        return Guarded([&] { return lastShown_.Set(DateTime::Now()); });
    }

    result_t RemoveReportFiles(std::uint32_t typeMask) override {
        return Guarded([&] {
            // Selects by type alone, whatever the file's age. With an empty mask, just the
            // statistics match.
            const result_t removed = Files()->RemoveOldReportFiles(
                [&](const FoundReportFile& file) { return (file.type & (typeMask | DumpStatistics)) != 0; });
            return Failed(removed) ? tuva::sFalse : tuva::sOk;
        });
    }

    result_t CreateSupportTracesArchive(DateTime since, const tuva::vector_t<string16_t>& additionalFiles,
                                        string16_t& archivePath) override {
        return Guarded([&] {
            // Qualified, because the plain name would find this method instead of the free
            // function.
            return error_reports::CreateSupportTracesArchive(tracer(), environment(), *Files(), since,
                                                             additionalFiles, archivePath);
        });
    }

    // --- Sending files

    result_t SendReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                        Operation& handle) override {
        return Send(callback, request, SendType::CrashReport, {}, handle);
    }
    result_t SendToSupport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                           Operation& handle) override {
        return SendIfAllowed(callback, request, SendType::SupportRequest, {}, handle);
    }
    result_t PackReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                        std::u16string_view archivePath, Operation& handle) override {
        if (archivePath.empty()) return tuva::eInvalidArgument;  // an empty path would cause an upload
        return SendIfAllowed(callback, request, SendType::PackOnly, archivePath, handle);
    }
    result_t SendFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                          Operation& handle) override {
        return Send(callback, request, SendType::BetaFeedback, {}, handle);
    }
    result_t PackFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                          std::u16string_view archivePath, Operation& handle) override {
        // With an empty path, this would be the same call as in `SendFeedback`, and would upload
        // the files.
        if (archivePath.empty()) return tuva::eInvalidArgument;
        return Send(callback, request, SendType::BetaFeedback, archivePath, handle);
    }

    result_t SendInstallerLogs(bool afterCleanup, std::u16string_view miniLogPath,
                               std::u16string_view sysInfoPath) override {
        return Guarded([&] {
            std::scoped_lock lock(installerLogsLock_);
            // Throws if an earlier send still runs. Also refuses during the stop, because
            // `StopInstallerLogs` may have run already and wouldn't end a new send.
            tuva::Check(!IsStopping() && (!installerLogs_ || installerLogs_->HasEnded()));
            installerLogs_ =
                Launch(tuva::Make<NoListener>(),
                       TakeInstallerLogs(*Files(), environment(), afterCleanup, miniLogPath, sysInfoPath));
        });
    }

    // --- Start and stop

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            // Removal by schedule is on by default; a value other than 1 turns it off.
            if (tuva::GetEnvironmentValue(environment(), u"RemoveOldReportFilesBySchedule", 1) != 1) return;
            // Schedules store the period as seconds in 32 bits.
            constexpr std::uint32_t kLongest = 0xFFFFFFFF / (24 * 3600);
            // The limit is 4294967295 / 86400, rounded down to 49710 days. One more day would make
            // 4295030400 seconds, which don't fit.
            const std::chrono::days period(std::min(
                tuva::GetEnvironmentValue(environment(), u"RemoveOldReportFilesPeriodDays", 1), kLongest));
            const Schedule schedule = Schedule(kRemoveOldReportFiles, "RemoveOldReportFilesScheduleId")
                                          .StartAfter(1min)
                                          .RepeatEverySeconds(period);
            // The result is dropped, so that a missing schedule for the cleanup doesn't count as a
            // failed start.
            std::ignore = TUVA_TRY(tracer(), Get<IScheduler>().Add(schedule));
        });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        return Guarded([&] {
            if (id == kCheckNewDumps) {
                TUVA_TRACE(tracer(), 700) << "Internet available, checking for new dumps...";
                // Runs as a task, because a check searches files and calls subscribers. `Files()`
                // is called when the task starts, so it uses the settings of that moment.
                PushTask([this] { CheckDumps(*Files()); });
            } else if (id == kRemoveOldReportFiles) {
                RemoveOldFiles(*Files());
            }
        });
    }

    result_t OnGoingToStop() override {
        // Set before the installer logs are stopped, because that may take a while, and waiting
        // tasks should end meanwhile. `Shutdown` calls this method again, which does no harm: the
        // event is then set already, and the launcher is empty.
        const result_t result = goingToStop_.Set();
        StopInstallerLogs();
        return result;
    }

private:
    tuva::IEnvironment* environment() const { return context().environment.get(); }

    // Returns a shared pointer, so that callers can work without the lock while `Initialize`
    // replaces the object. In calls such as `CheckDumps(*Files())`, the temporary pointer lives
    // until the call returns. It isn't null even before `Initialize`, because the member starts
    // with default settings.
    std::shared_ptr<const ReportFiles> Files() {
        std::scoped_lock lock(generalLock_);
        return files_;
    }

    // Empties the list, so that each callback belongs to one check. The caller destroys the result
    // after the lock is released, so callbacks don't run their cleanup under it.
    std::vector<Callback> TakeCallbacks() {
        std::scoped_lock lock(generalLock_);
        return std::exchange(callbacks_, {});
    }

    result_t AnswerLater(IReportFilesCallback* callback, ReportFilesKind kind,
                         std::function<CollectedFiles(const ReportFiles&)> collect) {
        if (!callback) return tuva::eInvalidArgument;
        return Guarded([&] {
            // `held` keeps the callback alive until the task has answered it.
            PushTask(
                [this, held = Callback(callback), kind, collect] { Answer(*held, kind, collect(*Files())); });
        });
    }

    result_t SendIfAllowed(ISendReportsCallback* callback, const ErrorReportRequest& request, SendType type,
                           std::u16string_view archivePath, Operation& handle) {
        return Guarded([&] {
            // Asks before anything is launched, so a refusal leaves `handle` as it was.
            if (Files()->settings().protectSending && !IsProtectedOperationAllowed())
                return tuva::eAccessDenied;
            return Send(callback, request, type, archivePath, handle);
        });
    }

    // Throws if no secure desktop is available to ask the user.
    bool IsProtectedOperationAllowed() const {
        using namespace huxwend_common;
        // Starts as a refusal, in case the request succeeds without setting a verdict.
        std::int32_t verdict = 0;
        tuva::Check(tuva::Get<secure_desktop::ISecureDesktopController>(*context().locator)
                        ->RequestSecureDesktop(secure_desktop_request_reason::SendErrorReport,
                                               secure_desktop_request_mode::AdminPassword, nullptr, verdict));
        return verdict != 0;
    }

    result_t Send(ISendReportsCallback* callback, const ErrorReportRequest& request, SendType type,
                  std::u16string_view archivePath, Operation& handle) {
        if (!callback) return tuva::eInvalidArgument;
        return Guarded([&] {
            // The settings are made during the caller's call, before the sender exists. The logic
            // keeps no reference to the launcher, so the send lives as long as the caller's
            // handle.
            handle = Launch(tuva::InterfacePtr(callback),
                            MakeSenderSettings(*Files(), environment(), type, request, archivePath));
        });
    }

    Launcher Launch(ErrorReportsSender::Callback callback, ErrorReportsSenderSettings settings) {
        return tuva::Make<ErrorReportingSendLauncher>(std::make_shared<ErrorReportsSender>(
            *context().locator, std::move(callback), Get<IProductHotfix>(), std::move(settings)));
    }

    void StopInstallerLogs() {
        // Also waits for a `SendInstallerLogs` that is still moving logs, and then stops the send
        // it has launched.
        std::scoped_lock lock(installerLogsLock_);
        installerLogs_.reset();
    }

    void CheckDumps(const ReportFiles& files) {
        // Taken before the search: callbacks that arrive meanwhile wait for the next check. If
        // nothing is found, these are released without an answer when the method returns.
        const std::vector<Callback> callbacks = TakeCallbacks();
        TUVA_TRACE(tracer(), 700) << "Need to respond to " << callbacks.size() << " callbacks";
        // Read once, so that the comparison and the search use the same date even if
        // `MarkReportFilesShown` runs in between.
        const DateTime shown = lastShown_;
        // A future date would hide new crashes: the clock was ahead, or nothing was ever shown (`Invalid`).
        const DateTime since = shown > DateTime::Now() ? files.GetReportFilesMinTime() : shown;

        CollectedFiles offered = files.CollectReportFiles(kCrashes, since);
        if (offered.empty()) {
            TUVA_TRACE(tracer(), 700) << "No dumps found";
        }
        // Done while the list holds nothing but crashes, so that traces and logs aren't announced.
        for (const CollectedReportFile& dump : offered) Announce(files, dump);
        Subscribers::Fire(&IErrorReportingEvents::OnNewDumpsChecked, !offered.empty());
        if (offered.empty()) return;

        CollectedFiles traces = files.CollectReportFiles(Trace, since);
        // The summary must be made before the traces join the list, because it describes the dumps
        // alone.
        SelectFilesRelatedToDumps(SummarizeDumps(offered), traces);
        offered.insert(offered.end(), traces.begin(), traces.end());
        // Dumps come before traces in the list, so they get the space first. The files added below
        // don't count toward the limit.
        offered = WithinSizeLimit(offered);
        const CollectedFiles others = files.CollectReportFiles(kAlwaysOffered, since);
        offered.insert(offered.end(), others.begin(), others.end());
        for (const Callback& callback : callbacks) Answer(*callback, ReportFilesKind::NewDumps, offered);
    }

    void Announce(const ReportFiles& files, const CollectedReportFile& dump) {
        string16_t process, module;
        const bool ofSystem = dump.type == SystemCrashDump;
        // For a system crash, the statistics aren't read, and both names stay empty. For "a.dmp",
        // they are read from "a.dmp.stat"; if that fails, the dump isn't announced, but is still
        // offered.
        if (ofSystem || files.LoadCrashStatistics(dump.path + u".stat", process, module))
            Subscribers::Fire(&IErrorReportingEvents::OnNewDump, process, module, ofSystem, dump.createTime);
    }

    CollectedFiles WithinSizeLimit(const CollectedFiles& files) const {
        CollectedFiles taken;
        std::uint64_t total = 0;
        for (const CollectedReportFile& file : files) {
            // Skips a file that doesn't fit, but goes on, because a smaller one may still fit. Of
            // 600, 500, and 300 MiB, the first and the last are taken: 1100 exceeds the 1024 MiB,
            // 900 doesn't. The total stays below the limit, so a single file of exactly 1 GiB is
            // skipped, too.
            if (total + file.packedSize >= kOfferedSizeLimit) {
                TUVA_TRACE(tracer(), 700)
                    << file.path << " skipped because already collected info exceeds limits";
                continue;
            }
            total += file.packedSize;
            taken.push_back(file);
        }
        return taken;
    }

    void RemoveOldFiles(const ReportFiles& files) const {
        files.CleanupTraces();
        TUVA_TRACE(tracer(), 700) << "Remove old dumps and traces by schedule...";
        // Files that couldn't be removed are left for the next run of the schedule.
        std::ignore = files.RemoveOldReportFiles(
            [&](const FoundReportFile& file) { return files.IsOlderThanRetention(file); });
    }

    // Invalid if no files were ever shown
    PersistentParam<DateTime> lastShown_{*this, "LastShownReportFilesDateTime", DateTime::Invalid()};
    tuva::windows::Event goingToStop_;  // interrupts waiting tasks

    // Held while logs are moved and while their send ends, so that sends never overlap. Senders never take
    // this lock.
    std::mutex installerLogsLock_;
    // Null before the first send and after a stop. A send that has ended stays here until the next
    // one replaces it.
    Launcher installerLogs_;

    // Guarded by `generalLock_`:
    std::shared_ptr<const ReportFiles> files_ = std::make_shared<const ReportFiles>(tracer(), environment());
    std::vector<Callback> callbacks_;  // for the next check
};

}  // namespace

// Constants are local to their source file by default; `extern` makes this one visible to others.
extern const LogicRegistryRecord kErrorReportingLogic = LogicRegistryRecord::Of<ErrorReportingLogic>();

}  // namespace bl::error_reports
