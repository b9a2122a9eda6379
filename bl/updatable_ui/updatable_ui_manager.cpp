// Replaces files of the user interface with those that the vendor offers, one update at a time. Restores the
// old files when the update expires, is withdrawn or replaced, or is followed by a crash.
//
// The stored record contains the update's state. `generalLock_` orders its changes, and is held from the
// replacement of files until the new state is stored. It isn't held while waiting for the product's lock or a
// user interface, or while the user interface is told to restart. Therefore, only sequential tasks replace
// files, and they get the product's lock first.
#include "bl/core/autotest.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_timer.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_info.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/scheduler.h"
#include "bl/core/tm_events.h"
#include "bl/error_reports/dump_events.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/ui_load_control.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/updatable_ui/modules_update_locker.h"
#include "bl/updatable_ui/ui_update_state.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "bl/updater/update_state.h"
#include "offers.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/sync.h"

namespace bl::updatable_ui {
namespace {

using namespace product_platform;
using namespace ::ipm;
using error_reporting::IErrorReportingEvents;
using product_update::IVersionUpdateHold;
using product_update::IVersionUpdateSwitch;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;
using State = UiUpdateContentState;

// OnScheduledEvent tells the two schedules apart by these IDs. The first fires when the applied
// update expires, the second repeats a request that met a running download.
constexpr std::uint32_t kRollbackSchedule = 0xA29D3B89, kRetrySchedule = 0xECA996F3;
constexpr std::chrono::minutes kRetryDelay{30};
constexpr std::uint32_t kFirstStartWaitMs = 30'000;
constexpr std::uint32_t kUiWaitMs = 30'000, kUiWaitStepMs = 100;
constexpr std::u16string_view kUiCategory = u"DOV21";
constexpr std::uint32_t kRestartUi = 1;

// Reports both answers in the same way, because the receiver doesn't use the delivered array:
// ProcessContent asks the service for the offers itself, and finds none if there is no content.
struct ContentCallback final : tuva::Implements<IContentAsyncCallback> {
    explicit ContentCallback(std::function<void()> done) : done(std::move(done)) {}
    result_t OnContentReady(IContentArray*) override { return done(), tuva::sOk; }
    result_t OnContentIsNotAvailable(IpmContentUpdateStatus) override { return done(), tuva::sOk; }
    const std::function<void()> done;
};

// Drives one update through the stored states. Content events and finished requests lead to
// ProcessContent, which starts a download from Idle. The downloader's answers queue the rule check
// and then Apply, which leaves WaitingRestart; a ready user interface or the next start turns that
// into Applied. Expiry, a crash, or a missing or different offer leads to RollBack, then to
// RollbackWaitingRestart, and after the restart back to Idle. Events only queue the longer work,
// whose tasks run one after another.
class UpdatableUiManager final
    : public Logic<
          UpdatableUiManager, WithPipeline,
          Requires<IScheduler, IIpmService, IProductModulesUpdateLocker, IRebootManagerEventsSource,
                   pp::IUiSessionsProvider, IFeatureUsageControlFactory, IBl, IVersionUpdateSwitch,
                   IVersionUpdateHold, IUpdateState>,
          Uses<tuva::ITimer>, Listens<IContentUpdatesEvents, IErrorReportingEvents>,
          CreatedBy<IStartupEvent, IPostInstallEvent, IStartupDelayedEvent, IScheduledEvent, IGuiReadyEvent,
                    IGoingToStopEvent, IComponentFilterEvent, ITaskFinishedOrBasesUpdatedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xC487EAC7};
    static constexpr char kName[] = "UpdatableUiManager";

    explicit UpdatableUiManager(Context context) : Logic(std::move(context)) {
        tuva::Check(stop_.Create(/*autoReset=*/false));
        std::ignore = Guarded([&] {
            // Restores the hold from the stored record first, so that it is in place even if the
            // version can't be read and the next call throws.
            HoldVersionUpdates(record_);
            ForgetUpdateOfOtherVersion();
        });
    }

    // --- Start and stop of the product

    result_t OnStartup(bool firstStartInSession) override {
        std::ignore = Subscribe<IErrorReportingEvents>();
        // Kept for ResumeAtStart: only a system start can have carried out the moves that were
        // scheduled for a reboot.
        startedWithSystem_ = firstStartInSession;
        return tuva::sOk;
    }

    result_t OnPostInstall(InstallReason reason) override {
        return Guarded([&] {
            // The reason is cast to an install type by its number, which is accepted only up to
            // Migration. A larger value throws and leaves the type as it was.
            tuva::Check(reason <= InstallReason::Migration);
            installType_ = static_cast<InstallType>(reason);
        });
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            // Queued before the first content request, because ProcessContent ignores offers until
            // this task has set resumed_.
            Queue("ResumeAtStart", [this] { ResumeAtStart(); });
            SubscribeToContent();
            RequestUpdateContent(/*updated=*/true);
        });
    }

    result_t OnGuiReady(std::uint32_t pid) override {
        return Guarded([&] {
            // The restart of the user interface may have just completed a rollback, which makes
            // the state Idle. Then a new offer can be taken at once. On the first start after the
            // installation, a timer also watches how long the download takes.
            if (ResumeWithUi(pid) == State::Idle) RequestUpdateContent(/*updated=*/true, kFirstStartWaitMs);
        });
    }

    result_t OnGoingToStop() override {
        return Guarded([&] {
            std::ignore = stop_.Set();
            firstStartWait_.Close();
            std::ignore = Unsubscribe<IContentUpdatesEvents>();
            downloader_.Cancel();
        });
    }

    // --- Other events

    result_t OnScheduledEvent(std::uint32_t id) override {
        return Guarded([&] {
            if (id == kRollbackSchedule)
                Queue("TryRollbackExpiredUpdate", [this] { RollBack(u"RollbackBySchedule"); });
            if (id == kRetrySchedule) RequestUpdateContent(/*updated=*/true);
        });
    }

    result_t OnContentUpdated(tuva::SerId type, IContentArray*) override {
        return Guarded([&] {
            if (type == AppConfigSettings::kSerId)
                Queue("OnContentUpdated_IpmEvent", [this] { ProcessContent(); });
        });
    }

    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) override {
        return Guarded([&] {
            if (task.type.Equals(kUpdaterTaskType)) RequestUpdateContent(/*updated=*/false);
        });
    }

    result_t OnNewDump(const string16_t& process, const string16_t&, bool, tuva::DateTime time) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "New crash detected in " << process;
            // A crash from before the replacement can't be the update's fault, even if its dump is
            // found later.
            if (IsOlderThanUpdate(time)) return;
            // Stored immediately, because the product may end before the rollback.
            if (NeverTakeAgain()) Queue("RollbackByDump", [this] { RollBack(u"RollbackByDump"); });
        });
    }
    result_t OnNewDumpsChecked(bool) override { return tuva::sOk; }

    // Doesn't take `generalLock_`, because the caller would have to wait while files are replaced.
    bool IsComponentAllowed(std::u16string_view name) override {
        if (name != product_info::GetProductInfo().updateProductId && name != kUiCategory) return true;
        const State state = StateOf(record_);
        // The block lasts from the download until the update is rolled back or dropped. In the
        // rollback states, the updater may load these categories again.
        if (state != State::Downloading && state != State::WaitingRestart && state != State::Applied)
            return true;
        TUVA_TRACE(tracer(), 700) << "Blocking update category " << name;
        return false;
    }

private:
    static State StateOf(const UiUpdateState& record) { return State{record.contentState}; }

    // --- Resuming after a start

    // The new version has replaced the files of the update, so there is nothing to roll back.
    void ForgetUpdateOfOtherVersion() {
        UiUpdateState record = record_;
        if (StateOf(record) == State::Idle || updatedVersion_.Get() == GetVersion()) return;
        TUVA_TRACE(tracer(), 700) << "Content " << record.contentId << " was for " << updatedVersion_.Get();
        // Only a record that BeginDownload didn't write can have this flag set, because
        // BeginDownload stores false.
        if (record.wasTfuEnabled)
            std::ignore = TUVA_TRY(tracer(), Get<IVersionUpdateSwitch>().SetVersionUpdateEnabled(true));
        Clear(record);
        std::ignore = Save(record);
    }

    // Throws if the version is unknown, which must not count as another version.
    string16_t GetVersion() const {
        string16_t version = tuva::GetEnvironmentString(context().environment.get(), u"%ProductVersion%");
        tuva::Check(!version.empty());
        return version;
    }

    void ResumeAtStart() {
        // Waits for the product's lock before taking `generalLock_`, and reads the record again
        // afterwards, because a user interface may have become ready meanwhile and moved the state
        // on.
        UiUpdateState record = record_;
        const bool mayHaveReplaced = MayHaveReplaced(record);
        std::optional<UiUpdateStorage> files = mayHaveReplaced ? LockFiles(record.contentId) : std::nullopt;
        // Without the lock, the files can't be restored. The record stays as it is, and resumed_
        // stays false, so this run of the product takes no offers.
        if (mayHaveReplaced && !files) return;
        std::scoped_lock lock(generalLock_);
        record = record_;
        TUVA_TRACE(tracer(), 700) << "State on startup: " << record.contentState;
        switch (StateOf(record)) {
            case State::Idle:
                break;
            case State::Downloading:
                // The last run ended during the download or the replacement. RestoreReplaced also
                // returns true if no file was replaced. Only then may Clear delete the folder,
                // because otherwise the scheduled moves still need the copies.
                if (!files || files->RestoreReplaced()) {
                    Clear(record);
                } else {
                    Enter(record, State::RollbackWaitingReboot, u"RollbackWaitingReboot");
                }
                break;
            case State::WaitingRestart:
                // After a new start, the update counts as applied even before a user interface is
                // ready.
                Enter(record, State::Applied, u"UpdateApplied");
                [[fallthrough]];
            case State::Applied:
                TUVA_TRACE(tracer(), 700)
                    << "Conent " << record.contentId << " active until " << record.expirationDate;
                ScheduleRollback(record);
                break;
            // If only the product was restarted, the scheduled moves are still due, so the state
            // and the folder stay.
            case State::RollbackWaitingReboot:
                // The system start has restored the files, except those that weren't scheduled.
                if (!startedWithSystem_ || (files && !files->RestoreReplaced())) break;
                [[fallthrough]];
            case State::RollbackWaitingRestart:
                Report(u"RollbackDone", record.contentId);
                Clear(record);
        }
        std::ignore = Save(record);
        FinishReport();
        // From here on, the record describes this run, so ProcessContent may act on it.
        resumed_ = true;
    }

    // An update without a valid ID never replaces files.
    bool MayHaveReplaced(const UiUpdateState& record) const {
        return UiUpdateStorage::IsContentId(record.contentId) &&
               (StateOf(record) == State::Downloading ||
                (StateOf(record) == State::RollbackWaitingReboot && startedWithSystem_));
    }

    State ResumeWithUi(std::uint32_t pid) {
        std::scoped_lock lock(generalLock_);
        UiUpdateState record = record_;
        TUVA_TRACE(tracer(), 700) << "State on gui pid " << pid << " ready: " << record.contentState;
        // A ready user interface completes a pending restart in both directions: a new update
        // becomes applied, and the folder of a rolled-back one is deleted. Other states stay as
        // they are.
        if (StateOf(record) == State::WaitingRestart) {
            Enter(record, State::Applied, u"UpdateApplied");
            ScheduleRollback(record);  // a rollback that was due earlier was ignored
        } else if (StateOf(record) == State::RollbackWaitingRestart) {
            Report(u"RollbackDone", record.contentId);
            Clear(record);
        }
        std::ignore = Save(record);
        return StateOf(record);
    }

    // --- The vendor's offers

    void SubscribeToContent() {
        auto* const sink = SinkOf<IContentUpdatesEvents>();
        auto* const messages = &Get<IIpmService>();
        const result_t subscribed =
            TUVA_TRY(tracer(), messages->SubscribeToContentUpdates(AppConfigSettings::kSerId, nullptr, sink));
        std::ignore = KeepSubscription<IContentUpdatesEvents>(subscribed, *messages,
                                                              &IIpmService::UnsubscribeFromContentUpdates);
    }

    void RequestUpdateContent(bool updated, std::uint32_t waitMs = 0) {
        // Only the request of a ready user interface passes a time. The timer doesn't stop
        // anything; it reports a timeout unless the answer about the archives comes first.
        if (IsFirstStart() && waitMs > 0) firstStartWait_.Set(waitMs);
        // The answer can arrive after this object is gone, so the callback holds only a weak
        // reference, and `this` is used only while `alive` keeps the object.
        const auto callback = tuva::Make<ContentCallback>([this, self = GetWeakSelf()] {
            const auto alive = self.lock();
            if (!alive) return;
            TUVA_TRACE(tracer(), 700) << "Content request complete";
            Queue("OnIpmContentUpdated_RequestUpdateConentCallback", [this] { ProcessContent(); });
        });
        const auto request = updated ? &IIpmService::GetUpdatedCustomizableContentAsync
                                     : &IIpmService::GetCustomizableContentAsync;
        std::ignore = TUVA_TRY(tracer(), (Get<IIpmService>().*request)(AppConfigSettings::kSerId, nullptr,
                                                                       callback.get(), nullptr));
    }

    bool IsFirstStart() {
        StartupType startupType{};
        Get<IBl>().GetStartKind(startupType);
        if (startupType != StartupType::FirstStartAfterInstall) {
            TUVA_TRACE(tracer(), 700) << "RequestUpdateContent: is not FirstStartAfterInstall";
            return false;
        }
        if (vesp::ShouldSkipRemoteConnectionCheck(context().environment.get())) {
            TUVA_TRACE(tracer(), 700) << "RequestUpdateContent: Skip waiting on autotest environment";
            return false;
        }
        return true;
    }

    void OnFirstStartTimeout() {
        TUVA_TRACE(tracer(), 700) << "RequestUpdateContent: FirstStartDownloadTimeout";
        Report(u"FirstStartDownloadTimeout", {});
    }

    // Runs only as a sequential task. Before the delayed startup, the record describes the last run, and the
    // startup requests the content again.
    void ProcessContent() {
        if (!resumed_) return;
        const UiUpdateState record = record_;
        const State state = StateOf(record);
        if (state == State::Downloading) {
            TUVA_TRACE(tracer(), 700) << "Update in progress, schedule retry";
            // The running download isn't interrupted. In 30 minutes, the content is requested
            // again and compared with the state of that time.
            return AddSchedule(Schedule(kRetrySchedule, "UpdatableUiRetrySchedule").OnceAfter(kRetryDelay));
        }
        // The remaining states wait for a restart. When it comes, the delayed startup or
        // OnGuiReady requests the content again.
        if (state != State::Idle && state != State::Applied) {
            TUVA_TRACE(tracer(), 700) << "Waiting to get consistent state";
            return;
        }
        // Skipped IDs are those of updates that were followed by a crash, so the same offer isn't
        // taken again.
        const std::optional<UiUpdateOffer> offer = SelectOffer(record.skippedContents);
        if (IsStopping()) return;  // offers are unavailable then
        if (!offer) {
            TUVA_TRACE(tracer(), 700) << "No update content";
            // Also reached in state Idle, where RollBack returns without doing anything.
            return RollBack(u"RollbackByNoContent");
        }
        TUVA_TRACE(tracer(), 700) << "Current selected ui update " << offer->contentId << ", expires on "
                                  << offer->expirationDate;
        if (state == State::Idle) {
            Report(u"IpmContentUpdated", offer->contentId);
            TUVA_TRACE(tracer(), 700) << "Will download new content";
            return StartDownload(*offer);
        }
        TUVA_TRACE(tracer(), 700) << "Current applied ui update " << record.contentId;
        if (offer->contentId == record.contentId) return;
        Report(u"IpmContentUpdated", offer->contentId);
        TUVA_TRACE(tracer(), 700) << "Will rollback previous content";
        // The new offer isn't downloaded yet. After the rollback, the user interface restarts,
        // ResumeWithUi clears the record, and the request that follows finds the state Idle and
        // takes the offer.
        RollBack(u"RollbackByNewContent");
    }

    std::optional<UiUpdateOffer> SelectOffer(const tuva::vector_t<string16_t>& skipped) {
        InterfacePtr<IContentArray> contents;
        const result_t result =
            Get<IIpmService>().GetCustomizableContent(AppConfigSettings::kSerId, nullptr, contents);
        if (result != tuva::sOk || !contents || !contents->HasContents()) return std::nullopt;
        const tuva::DateTime now = tuva::DateTime::Now();
        // Takes the first suitable offer in the order of ReadOffers. An offer that expires exactly
        // now is already too old.
        for (UiUpdateOffer& offer : ReadOffers(*contents, tracer()))
            if (offer.expirationDate > now && std::ranges::count(skipped, offer.contentId) == 0)
                return std::move(offer);
        return std::nullopt;
    }

    // --- Download

    void StartDownload(const UiUpdateOffer& offer) {
        // The state stays Idle. OnTaskFinishedOrBasesUpdated requests the content again when the
        // updater's task is done.
        if (Get<IUpdateState>().IsUpdateRunning()) {
            TUVA_TRACE(tracer(), 700) << "Updater is running";
            return;
        }
        try {
            // The state must be Downloading before the downloader can answer, because
            // OnIndexDownloaded ignores answers in other states.
            BeginDownload(offer);
            downloader_.DownloadIndex(offer);
        } catch (const std::exception&) {
            std::ignore = tuva::handle_current_exception(tracer());
            Report(u"UpdateDownloadFailed", offer.contentId);
            // Returns to Idle, so that the offer can be tried again. Otherwise, ProcessContent
            // would only keep scheduling retries.
            Drop();
        }
    }

    void BeginDownload(const UiUpdateOffer& offer) {
        std::scoped_lock lock(generalLock_);
        UiUpdateState record = record_;
        record.contentId = offer.contentId;
        record.expirationDate = offer.expirationDate;
        record.wasTfuEnabled = false;  // HoldVersionUpdates keeps the setting, so don't turn it on again
        Enter(record, State::Downloading, u"UpdateDownloadStarted");
        // Stored before the record. In the other order, an end of the process in between would
        // leave a new download with the version of an older update, and the next start could take
        // it for one of another version.
        tuva::Check(updatedVersion_.Set(GetVersion()));
        tuva::Check(Save(record));  // the next start must know of the download
    }

    void OnIndexDownloaded(result_t result, const UiUpdateOffer& offer, const UpdateIndex& index) {
        std::scoped_lock lock(generalLock_);
        if (StateOf(record_) != State::Downloading) return;
        if (Failed(result)) {
            // Distinguishes the codes of ReadIndex: a wrong checksum, and original files that
            // differ from the product's. Everything else counts as a failed download.
            const auto* const event = result == tuva::eInvalidSignature ? u"UpdateInvalidIndexSignature"
                                      : result == tuva::eInvalidVersion ? u"UpdateInvalidTargetVersion"
                                                                        : u"UpdateIndexDownloadFailed";
            return GiveUpDownload(event, "Failed to index download from ", offer.indexUrl, result);
        }
        // Captures a copy of the index, because the task may run after this callback has returned.
        Queue("TryApplyUpdateOnIndexDownloadCompleted",
              [this, index] { downloader_.CheckRulesAndDownload(index, GetCircumstances()); });
        Report(u"UpdateIndexDownloadCompleted", offer.indexUrl);
    }

    Circumstances GetCircumstances() {
        Circumstances now{.installType = installType_};
        Get<IBl>().GetStartKind(now.startupType);
        // A function, so that the age of a view is read only when it's asked for. Throws if the
        // statistics are unavailable, so that the initial value isn't taken for a real age.
        now.getLastUse = [this](std::string_view feature) {
            InterfacePtr<IUiTechnicalStatisticsControl> control;
            ViewAge age{};
            tuva::Check(Get<IFeatureUsageControlFactory>().CreateUiTechnicalStatisticsControl(control));
            tuva::Check(control->GetViewAge(feature, age));
            return age;
        };
        return now;
    }

    void OnArchivesDownloaded(result_t result, const string16_t& text, const UiUpdateOffer& offer,
                              const FileNames& files) {
        std::scoped_lock lock(generalLock_);
        if (StateOf(record_) != State::Downloading) return;
        // Success and failure both end the first-start wait, which is about duration and not about
        // the result.
        firstStartWait_.Cancel();
        if (Failed(result)) {
            const auto* const event =
                result == tuva::eInvalidSignature ? u"UpdateInvalidSignature" : u"UpdateDownloadFailed";
            return GiveUpDownload(event, "Failed to download update from ", text, result);
        }
        Queue("TryApplyUpdateOnDownloadCompleted", [this, offer, files] { Apply(offer, files); });
    }

    void GiveUpDownload(std::u16string_view event, const char* message, const string16_t& what,
                        result_t result) {
        // Reads the ID before Drop clears it. The code has eight hexadecimal digits, so 5 becomes
        // 0x00000005.
        const string16_t failure = u"content: " + record_.Get().contentId + u", " + what + u", rc: 0x" +
                                   tuva::ToString16(Code(result), {.width = 8, .base = 16, .fill = '0'});
        Report(event, failure);
        TUVA_TRACE(tracer(), 300) << message << failure;
        Drop();
    }

    // --- Product files

    void Apply(const UiUpdateOffer& offer, const FileNames& names) {
        // ReplaceFiles has released both locks when it returns. If no user interface connects
        // within 30 seconds, nothing is told to restart, and the state stays WaitingRestart until
        // one is ready or the product starts again.
        if (ReplaceFiles(offer.contentId, names) && WaitForUiConnected() == tuva::sOk)
            Get<IRebootManagerEventsSource>().FireRebootManagerEvent(kRestartUi);
    }

    bool ReplaceFiles(const string16_t& contentId, const FileNames& names) {
        UiUpdateStorage files = Storage(contentId);
        const result_t locked = files.LockProduct(Get<IProductModulesUpdateLocker>());
        // Leaves the state Downloading, so that the next start cleans up in ResumeAtStart.
        if (IsStopping()) return false;
        std::scoped_lock lock(generalLock_);
        UiUpdateState record = record_;
        // The wait for the product's lock can take a while, and the state may have changed
        // meanwhile.
        if (StateOf(record) != State::Downloading) {
            TUVA_TRACE(tracer(), 500) << "Unexpected state before apply " << record.contentState;
            Report(u"UpdateFailed", record.contentId);
            return false;
        }
        if (Failed(locked)) {
            TUVA_TRACE(tracer(), 300) << "Failed to lock product patch";
            Report(u"UpdateFailed", contentId);
            Drop();
            return false;
        }
        Report(u"UpdateApplyStarted", contentId);
        const UiUpdateApplyResult result = TryApply(files, contentId, names);
        const bool applied = result == UiUpdateApplyResult::Applied;
        if (applied) {
            TUVA_TRACE(tracer(), 700) << "Applied content " << contentId;
            // IsOlderThanUpdate compares crashes with this time, so it's set before the record can
            // reach the state Applied.
            replacedAt_ = tuva::DateTime::Now();
            Enter(record, State::WaitingRestart, u"UpdateWaitingRestart");
        } else if (result == UiUpdateApplyResult::NotApplied) {
            // No product file was changed, so the downloaded files can go, and the offer may be
            // tried again.
            Clear(record);
        } else if (result == UiUpdateApplyResult::RestoredFromRollback) {
            Enter(record, State::RollbackWaitingRestart, u"RollbackWaitingRestart");
        } else {
            // The folder has to stay, because the scheduled moves take the copies from it.
            Enter(record, State::RollbackWaitingReboot, u"RollbackWaitingReboot");
        }
        std::ignore = Save(record);
        if (applied) ScheduleRollback(record);
        return applied;
    }

    UiUpdateApplyResult TryApply(UiUpdateStorage& files, const string16_t& contentId,
                                 const FileNames& names) {
        // Assumes the worst case, so that an exception halfway doesn't lead to the deletion of the
        // copies.
        auto result = UiUpdateApplyResult::RestoreScheduledOnReboot;  // also if Apply throws
        std::ignore = Guarded([&] { result = files.Apply(names); });
        if (result != UiUpdateApplyResult::Applied) {
            Report(u"UpdateFailed", contentId);
            TUVA_TRACE(tracer(), 300) << "Failed to apply update from " << files.dataFile()
                                      << ", result: " << static_cast<std::uint32_t>(result);
        }
        return result;
    }

    result_t WaitForUiConnected() {
        TUVA_TRACE(tracer(), 700) << "WaitForUiConnected begin";
        for (std::uint32_t waited = 0; waited < kUiWaitMs; waited += kUiWaitStepMs) {
            tuva::vector_t<UiSessionInfo> sessions;
            if (const result_t result =
                    TUVA_TRY(tracer(), Get<pp::IUiSessionsProvider>().GetUiSessions(sessions));
                Failed(result))
                return result;
            if (!sessions.empty()) {
                TUVA_TRACE(tracer(), 700) << "WaitForUiConnected completed";
                return tuva::sOk;
            }
            if (IsStopping()) {
                TUVA_TRACE(tracer(), 700) << "WaitForUiConnected cancelled";
                return tuva::eNotReady;
            }
            // Waits for the stop event instead of just sleeping, so that a stop ends the wait
            // without delay.
            std::ignore = stop_.Wait(kUiWaitStepMs);
        }
        return tuva::sFalse;
    }

    // A future time means that the clock was wrong.
    bool IsOlderThanUpdate(tuva::DateTime crash) const {
        const tuva::DateTime replaced = replacedAt_;
        // With files replaced at 10:00 and the clock at 10:05, a crash at 9:50 is older and gets
        // ignored. If the stored time is 12:00, the same crash counts.
        return crash < replaced && replaced <= tuva::DateTime::Now();
    }

    // Only marks the update; the queued task rolls the files back later. If the product stops
    // before that, ProcessContent no longer selects this ID after the next start, and rolls the
    // update back for that reason.
    bool NeverTakeAgain() {
        std::scoped_lock lock(generalLock_);
        UiUpdateState record = record_;
        if (!IsApplied(record)) return false;
        TUVA_TRACE(tracer(), 700) << "Add ui update to skip list " << record.contentId;
        // Several crashes can be reported before the rollback, but the ID is listed only once.
        if (std::ranges::count(record.skippedContents, record.contentId) == 0)
            record.skippedContents.push_back(record.contentId);
        std::ignore = Save(record);
        return true;
    }

    bool IsApplied(const UiUpdateState& record) const {
        if (StateOf(record) == State::Applied) return true;
        TUVA_TRACE(tracer(), 500) << "Rollback not needed in state " << record.contentState;
        return false;
    }

    void RollBack(std::u16string_view reason) {
        // A first look without `generalLock_`, so that there is no wait for the product's lock
        // when nothing has to be rolled back.
        UiUpdateState record = record_;
        if (!IsApplied(record)) return;
        std::optional<UiUpdateStorage> files = LockFiles(record.contentId);
        if (!files) return;
        {
            std::scoped_lock lock(generalLock_);
            record = record_;
            Report(reason, record.contentId);
            TUVA_TRACE(tracer(), 700) << "Will rollback update " << record.contentId;
            // If the process ends during the rollback, the next system start restores the rest.
            record.contentState = static_cast<std::uint32_t>(State::RollbackWaitingReboot);
            std::ignore = Save(record);
            if (files->Rollback() == UiUpdateRollbackResult::RolledBack) {
                // The old files are back, but a running user interface may still use the new ones,
                // so the folder is cleared only after the restart.
                Enter(record, State::RollbackWaitingRestart, u"RollbackWaitingRestart");
            } else {
                // Applies to IndexUnreadable too: after the next system start, RestoreReplaced
                // finds no copies, and the record is cleared.
                Enter(record, State::RollbackWaitingReboot, u"RollbackWaitingReboot");
            }
            FinishReport();
            std::ignore = Save(record);
        }
        files.reset();
        Get<IRebootManagerEventsSource>().FireRebootManagerEvent(kRestartUi);
    }

    // --- Helpers

    // Skips the step if the product is stopping. The next start continues from the record.
    void Queue(const char* name, std::function<void()> step) {
        // IsStopping is checked when the task runs and not when it's queued, because a stop may
        // come in between.
        std::ignore = PushSequentialTask(name, [this, step = std::move(step)] {
            if (!IsStopping()) step();
        });
    }

    void Enter(UiUpdateState& record, State state, std::u16string_view event) {
        record.contentState = static_cast<std::uint32_t>(state);
        Report(event, record.contentId);
    }

    result_t Save(const UiUpdateState& record) {
        // Keeps the warm-up state and the hold in step with the record, so state changes must be
        // stored through this method.
        warmUpState_ = record.contentState;
        HoldVersionUpdates(record);
        return record_.Set(record);
    }

    // Blocks new versions as long as an update is applied.
    void HoldVersionUpdates(const UiUpdateState& record) {
        Get<IVersionUpdateHold>().HoldVersionUpdates(StateOf(record) == State::WaitingRestart ||
                                                     StateOf(record) == State::Applied);
    }

    void Clear(UiUpdateState& record) {
        // The storage throws for an invalid ID, and the deletion can fail. The record is cleared
        // nevertheless, so that a broken one can't block later updates.
        if (!record.contentId.empty()) std::ignore = Guarded([&] { Storage(record.contentId).RemoveAll(); });
        // skippedContents stays, because it must outlive the update that it excludes.
        record.contentId.clear();
        record.contentState = static_cast<std::uint32_t>(State::Idle);
        record.expirationDate = tuva::DateTime::Invalid();
    }

    void Drop() {
        // Callers such as GiveUpDownload run with `generalLock_` held, so one thread must be able
        // to lock it twice.
        std::scoped_lock lock(generalLock_);
        UiUpdateState record = record_;
        Clear(record);
        std::ignore = Save(record);
    }

    UiUpdateStorage Storage(std::u16string_view contentId) const {
        return {*context().locator, tracer(), contentId};
    }
    // Returns std::nullopt if the update must not be changed now.
    std::optional<UiUpdateStorage> LockFiles(std::u16string_view contentId) {
        // The returned object owns the product's lock, so the caller decides how long it's held.
        UiUpdateStorage files = Storage(contentId);
        const result_t locked = TUVA_TRY(tracer(), files.LockProduct(Get<IProductModulesUpdateLocker>()));
        if (Failed(locked) || IsStopping()) return std::nullopt;
        return files;
    }

    void ScheduleRollback(const UiUpdateState& record) {
        // An update without a valid expiry date stays until another event removes it.
        if (record.expirationDate.IsValid())
            AddSchedule(Schedule(kRollbackSchedule, "UpdatableUiRollbackSchedule")
                            .StartAt(record.expirationDate)
                            .MakePersistent());
    }
    // Replaces a schedule with the same ID.
    void AddSchedule(const Schedule& schedule) {
        std::ignore = TUVA_TRY(tracer(), Get<IScheduler>().Add(schedule));
    }

    // Ignores failures, because statistics must not interrupt an update.
    void Report(std::u16string_view event, std::u16string_view value) {
        std::ignore = Guarded([&] { std::ignore = Usage().AddEvent(event, value); });
    }
    void FinishReport() {
        std::ignore = Guarded([&] { std::ignore = Usage().Finish(); });
    }
    IFeatureUsageControl& Usage() {
        // Creates the control at the first event. If that fails, the next event tries again.
        std::scoped_lock lock(generalLock_);
        if (!usage_) tuva::Check(Get<IFeatureUsageControlFactory>().CreateControl(u"UpdatableUi", usage_));
        return *usage_;
    }

    PersistentParam<UiUpdateState> record_{*this, {UiUpdateState::kSection, UiUpdateState::kValue}};
    // The product version for which the update was downloaded. A different one at the start means
    // that the update's files are gone.
    PersistentParam<string16_t> updatedVersion_{*this, {UiUpdateState::kSection, "ProductVersion"}};
    PersistentParam<tuva::DateTime> replacedAt_{*this, {UiUpdateState::kSection, "ReplacedAt"}};
    // For components that warm up the files of the user interface.
    PersistentParam<std::uint32_t> warmUpState_{*this, {"UpdatableUiWarmUpUi", "State"}};

    std::atomic<InstallType> installType_ = InstallType::Any;
    // Set and read by events and sequential tasks without `generalLock_`, hence atomic.
    std::atomic<bool> startedWithSystem_ = false, resumed_ = false;
    InterfacePtr<IFeatureUsageControl> usage_;  // guarded by `generalLock_`
    tuva::windows::Event stop_;

    LogicTimer firstStartWait_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { OnFirstStartTimeout(); }};
    // Declared last and so destroyed first, while the members that its callbacks use still exist.
    UpdatableUiDownloader downloader_{
        *context().locator,
        tracer(),
        {.onIndex = [this](auto&&... answer) { OnIndexDownloaded(answer...); },
         .onArchives = [this](auto&&... answer) { OnArchivesDownloaded(answer...); }}};
};

}  // namespace

extern const LogicRegistryRecord kUpdatableUiManager = LogicRegistryRecord::Of<UpdatableUiManager>();

}  // namespace bl::updatable_ui
