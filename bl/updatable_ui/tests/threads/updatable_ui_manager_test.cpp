/*
 * Runs the update manager and the modules locker against a fake vendor, fake neighbouring services
 * and a simulated machine. Maker serves an offer together with its index and archive, Neighbours
 * records holds, locks and requested restarts, and the fixture fires the events that drive the
 * manager. A test usually makes an offer, starts the manager or asks it for content, settles all
 * work, and then looks at the product's file "page" and the stored state. Downloads complete on
 * threads of their own, so results can be checked only after Settle.
 */
#include "bl/core/reboot_manager.h"
#include "bl/core/tm_events.h"
#include "bl/error_reports/dump_events.h"
#include "bl/ipm/ipm_service.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/ui_load_control.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/updatable_ui/modules_update_locker.h"
#include "bl/updatable_ui/ui_update_state.h"
#include "bl/updatable_ui/updatable_ui_settings.h"
#include "bl/updater/update_state.h"
#include "host/framework/documents.h"
#include "testing/fake_feature_usage.h"
#include "testing/schedule_test.h"
#include "testing/ui_update.h"
#include "tuva/host/http.h"
#include "tuva/host/product_modules_lock.h"
#include "winapi/machine/files.h"

namespace bl::updatable_ui {

extern const product_platform::LogicRegistryRecord kProductModulesUpdateLocker, kUpdatableUiManager;

namespace {

using namespace testing;
using namespace product_platform;
using namespace ::ipm;
using namespace network_services;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// Id of the schedule whose due time the test of the interrupted download checks.
constexpr std::uint32_t kRetrySchedule = 0xECA996F3;

// Fakes the vendor's offers and server.
struct Maker final : tuva::Implements<IIpmService, IContentArray, IHttpClientFactory, IHttpClient,
                                      IHttpClientCertificateVerification, IHttpClientOptions> {
    struct Item final : tuva::Implements<IContent> {
        result_t GetId(tuva::Guid&) override { return sOk; }
        result_t GetSerId(tuva::SerId&) override { return sOk; }
        result_t GetReadState(std::uint32_t&) override { return sOk; }
        result_t GetContent(tuva::any_struct_t& out) override { return out = content, sOk; }
        result_t GetContentCacheFolder(tuva::string16_t&) override { return sOk; }
        std::uint32_t IsNotDefaultContent() override { return 1; }
        tuva::any_struct_t content;
    };
    struct Transfer final : tuva::Implements<IHttpRequestController, IHttpRequestProgress> {
        // Joins first, because destroying a std::thread that is still joinable ends the process.
        ~Transfer() override { std::ignore = Wait(); }
        result_t Wait() override {
            // The completion callback runs on this very thread and may get here; a thread that
            // joins itself would fail or hang.
            if (thread.joinable() && thread.get_id() != std::this_thread::get_id()) thread.join();
            return sOk;
        }
        result_t Cancel() override { return sOk; }
        result_t GetProgress(std::uint64_t&, std::uint64_t&, std::uint64_t&, std::uint64_t&) override {
            return sOk;
        }
        std::thread thread;
    };

    void Offer(const char* id, const vesp::UiUpdate& update) {
        // The keys are the addresses that Start looks up: "index" is named by the offer below, and
        // "data" by the update that the fixture's Offer builds.
        files = {{u"index", update.Index()}, {u"data", update.Archive()}};
        // The checksum is computed from the served index, so the download is accepted. The id is
        // set only on the enclosing content, which is where ReadOffers takes it from.
        const UpdatableUiSettings settings{.indexUrl = u"index",
                                           .indexChecksum = tuva::string8_t(vesp::Sha256(update.Index())),
                                           .expirationDate = "2030-1-1"};
        item = tuva::Make<Item>();
        item->content = tuva::any_struct_t(
            AppConfigSettings{.contentId = id, .settings = {tuva::any_struct_t(settings)}});
    }

    result_t GetCustomizableContent(tuva::SerId, const tuva::LocalePair*,
                                    InterfacePtr<IContentArray>& contents) override {
        // Without an item, the vendor has no contents; tests reset `item` to withdraw an offer.
        return item ? (contents = InterfacePtr<IContentArray>(this), sOk) : tuva::sFalse;
    }
    result_t GetCustomizableContentAsync(tuva::SerId, const tuva::LocalePair*,
                                         IContentAsyncCallback* callback,
                                         InterfacePtr<ICancellableRequest>*) override {
        // The callback runs before this method returns, on the caller's thread.
        return callback->OnContentReady(this);
    }
    result_t GetUpdatedCustomizableContentAsync(tuva::SerId type, const tuva::LocalePair* locale,
                                                IContentAsyncCallback* callback,
                                                InterfacePtr<ICancellableRequest>* request) override {
        return GetCustomizableContentAsync(type, locale, callback, request);
    }
    result_t SubscribeToContentUpdates(tuva::SerId, const tuva::LocalePair*,
                                       IContentUpdatesEvents*) override {
        return sOk;
    }
    result_t UnsubscribeFromContentUpdates(IContentUpdatesEvents*) override { return sOk; }

    result_t GetItem(std::uint32_t, InterfacePtr<IContent>& out) override { return out = item, sOk; }
    result_t GetCount(std::uint32_t& count) override { return count = 1, sOk; }
    bool HasContents() override { return true; }

    result_t SetVerifier(IServerCertificateVerifier*) override { return sOk; }
    result_t SetMode(std::uint32_t) override { return sOk; }
    result_t CreateClient(tuva::ClassId, InterfacePtr<IHttpClient>& client) override {
        return client = InterfacePtr<IHttpClient>(this), sOk;
    }
    result_t Download(std::u16string_view, const RequestParams&, const HttpMethod*, tuva::IIO*, tuva::IIO*,
                      HttpResponse&) override {
        return tuva::eNotImplemented;
    }
    result_t Start(std::u16string_view url, const RequestParams&, const HttpMethod*, tuva::IIO*,
                   tuva::IIO* target, IHttpRequestCallback* callback,
                   InterfacePtr<IHttpRequestController>& controller) override {
        const auto transfer = tuva::Make<Transfer>();
        // Held until the thread is stored in the transfer, so that AwaitTransfers can't take a
        // transfer whose thread is just being set.
        std::scoped_lock lock(mutex);
        // The list keeps the transfer alive until AwaitTransfers has joined it, even if the client
        // drops its controller earlier.
        controller = transfers.emplace_back(transfer);
        // Without a thread, the callback never comes and the download stays pending, while waiting
        // for the transfer returns at once.
        if (isSilent) return sOk;
        // The content is copied before the thread starts, so a later Offer can replace `files`. An
        // address that isn't in the map throws.
        transfer->thread = std::thread([content = files.at(std::u16string(url)),
                                        target = InterfacePtr(target), callback = InterfacePtr(callback)] {
            std::uint32_t written = 0;
            std::ignore = target->Write(content.data(), static_cast<std::uint32_t>(content.size()), written);
            // Comes after the write, because the client may read the target as soon as it learns
            // of the completion.
            std::ignore = callback->OnCompleted(u"", {.status = 200});
        });
        return sOk;
    }

    // Returns false if no request was made since the last call, which ends the loop in Settle.
    bool AwaitTransfers() {
        std::unique_lock lock(mutex);
        const auto all = std::exchange(transfers, {});
        // A completion callback may start the next download, and Start needs the mutex. Waiting
        // with the mutex held would then deadlock.
        lock.unlock();
        for (const auto& transfer : all) std::ignore = transfer->Wait();
        return !all.empty();
    }

    InterfacePtr<Item> item;
    std::map<std::u16string, std::string> files;
    bool isSilent = false;  // requests get no response
    std::mutex mutex;
    std::vector<InterfacePtr<Transfer>> transfers;  // guarded by `mutex`
};

// One object plays all the services around the manager, so that tests can set their answers and
// read what the manager asked of them. Its locks share the counter `locked`, which must be back at
// 0 once the work is done.
struct Neighbours final : tuva::Implements<IBl, IUpdateState, product_update::IVersionUpdateSwitch,
                                           product_update::IVersionUpdateHold, IRebootManagerEventsSource,
                                           pp::IUiSessionsProvider, tuva::IProductModulesLockProvider> {
    struct Lock final : tuva::Implements<tuva::IProductModulesLock> {
        explicit Lock(Neighbours& all) : all(all) {}
        // Succeeds only while nobody holds the lock. Acquire, on the other hand, doesn't wait in
        // this fake, even if the lock is held.
        result_t TryAcquire(std::uint32_t) override { return all.locked ? tuva::sFalse : Acquire(); }
        // Adds 1 only if `lockResult` is a success, so a simulated failure leaves no hold behind.
        result_t Acquire() override { return all.locked += Succeeded(all.lockResult), all.lockResult; }
        result_t ReleaseHold() override { return --all.locked, sOk; }
        Neighbours& all;
    };

    void GetStartKind(StartupType& kind) override { kind = StartupType::FirstStartAfterReboot; }
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return true; }
    bool IsStopping() override { return false; }
    bool IsLastUpdateFailed() override { return false; }
    tuva::DateTime GetLastUpdateTime() override { return {}; }
    bool IsUpdateRunning() override { return updaterRuns; }
    void SetUpdateRunning(bool) override {}
    result_t SetVersionUpdateEnabled(bool enabled) override { return mayUpdate = enabled, sOk; }
    bool GetVersionUpdateEnabled() override { return mayUpdate; }
    void HoldVersionUpdates(bool hold) override { isHeld = hold; }
    // Counts only events with the value 1, which the tests expect when the user interface has to
    // restart.
    void FireRebootManagerEvent(std::uint32_t value) override { restartsOfUi += value == 1; }
    result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& sessions) override {
        // Gives one session if there is a user interface, otherwise none.
        sessions.resize(hasUi);
        return sOk;
    }
    result_t GetLock(std::u16string_view product, InterfacePtr<tuva::IProductModulesLock>& lock) override {
        EXPECT_EQ(product, u"DOV21NTR");
        return lock = tuva::Make<Lock>(*this), sOk;
    }

    std::atomic<bool> updaterRuns = false, mayUpdate = true, isHeld = false, hasUi = true;
    std::atomic<int> restartsOfUi = 0, locked = 0;
    result_t lockResult = sOk;
};

struct UpdatableUiManagerTest : vesp::ScheduleTest {
    UpdatableUiManagerTest() {
        environment->Set(u"DataFolder", u"C:\\Data");
        environment->Set(u"ProductFolder", u"C:\\Product");
        environment->Set(u"ProductVersion", u"21.26");
        // The offers are built as a change from "old" to "new", so the product must contain "old"
        // for them to fit.
        machine.files().Write(u"C:\\Product\\page", "old");
        locator->AddAll(tuva::Make<host::JsonStorageFactory>());
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        Put<IIpmService>(maker);
        Put<IHttpClientFactory>(maker);
        Put<IFeatureUsageControlFactory>(usage);
        Put<IBl>(neighbours);
        Put<IUpdateState>(neighbours);
        Put<product_update::IVersionUpdateSwitch>(neighbours);
        Put<product_update::IVersionUpdateHold>(neighbours);
        Put<IRebootManagerEventsSource>(neighbours);
        Put<pp::IUiSessionsProvider>(neighbours);
        Put<tuva::IProductModulesLockProvider>(neighbours);
        PutEvents<error_reporting::IErrorReportingEvents>();
        Register(kProductModulesUpdateLocker);
        Register(kUpdatableUiManager);
    }
    void Settle() override {
        // Finished work may start a transfer, and a finished transfer may start work: after the
        // index comes the archive. Both are repeated until a round finds no transfer.
        do ScheduleTest::Settle();
        while (maker->AwaitTransfers());
    }

    void Start() {
        Fire(&IStartupEvent::OnStartup, false);
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Settle();
    }
    void Offer(const char* id) { maker->Offer(id, {{{"page", "old"}}, {{"page", "new"}}, "data"}); }
    // The end of an updater task makes the manager look at the vendor's offers again.
    void AskForContent() {
        ost::cProfileBase task;
        task.type = u"updater";
        Fire(&ITaskFinishedOrBasesUpdatedEvent::OnTaskFinishedOrBasesUpdated, task);
        Settle();
    }
    std::string Page() { return machine.files().Read(u"C:\\Product\\page"); }
    std::uint32_t State() {
        // A missing record counts as Idle, so 0 means either no record or no update.
        return Stored<UiUpdateState>(UiUpdateState::kSection, UiUpdateState::kValue)
            .value_or(UiUpdateState())
            .contentState;
    }
    std::vector<std::u16string> Reported() {
        std::vector<std::u16string> events;
        for (const auto& event : usage->Take()) events.push_back(event.first);
        return events;
    }

    const InterfacePtr<Maker> maker = tuva::Make<Maker>();
    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
    const InterfacePtr<vesp::FakeFeatureUsage> usage = tuva::Make<vesp::FakeFeatureUsage>();
};

// Follows one update from offer to use, and then its replacement by another.
TEST_F(UpdatableUiManagerTest, ReportsEachStepAndBlocksNewVersions) {
    Offer("first");
    Start();
    EXPECT_EQ(Page(), "new");
    EXPECT_TRUE(neighbours->isHeld);
    EXPECT_EQ(neighbours->restartsOfUi, 1);
    // The lock on the modules must not outlive the replacement of the files.
    EXPECT_EQ(neighbours->locked, 0);
    // Stands for the restarted user interface, with which the waiting update becomes an applied
    // one.
    Fire(&IGuiReadyEvent::OnGuiReady, 7u);
    EXPECT_THAT(Reported(),
                ElementsAre(u"IpmContentUpdated", u"UpdateDownloadStarted", u"UpdateIndexDownloadCompleted",
                            u"UpdateApplyStarted", u"UpdateWaitingRestart", u"UpdateApplied"));
    // The second offer is also built for the page "old", so the first update has to be rolled back
    // before it can be applied.
    Offer("second");
    AskForContent();
    // So far, only the rollback has happened: it has lifted the hold on new versions and asked for
    // a second restart.
    EXPECT_EQ(Page(), "old");
    EXPECT_FALSE(neighbours->isHeld);
    EXPECT_EQ(neighbours->restartsOfUi, 2);
    // Once the user interface runs with the old files, the rollback is done and the second update
    // follows.
    Fire(&IGuiReadyEvent::OnGuiReady, 8u);
    Settle();
    EXPECT_EQ(Page(), "new");
    EXPECT_THAT(Reported(),
                IsSupersetOf({u"RollbackByNewContent", u"RollbackWaitingRestart", u"RollbackDone"}));
}

TEST_F(UpdatableUiManagerTest, DropsAnInterruptedDownloadAtTheNextStart) {
    // Set as if by the user, to show that cleaning up doesn't turn version updates on.
    neighbours->mayUpdate = false;
    Offer("first");
    // The index never arrives, so the state stays at Downloading.
    maker->isSilent = true;
    Start();
    AskForContent(), Advance(std::chrono::minutes(10)), AskForContent();
    EXPECT_EQ(State(), 1u);
    // A retry set before the ten minutes passed would be due in 20 minutes; 30 shows that the last
    // request for content set it anew.
    EXPECT_EQ(DueIn(kRetrySchedule), std::chrono::minutes(30));
    Restart();
    // Without an offer, no new download can start, so the state and folder checked below show the
    // cleanup alone.
    maker->item.reset();
    Start();
    EXPECT_EQ(State(), 0u);
    EXPECT_FALSE(neighbours->mayUpdate) << "the user has turned version updates off";
    EXPECT_FALSE(machine.files().Exists(u"C:\\Data\\UpdatableUi\\first"));
}

// A new product version brings its own files, so the update is forgotten instead of rolled back.
TEST_F(UpdatableUiManagerTest, KeepsTheFilesOfANewProductVersion) {
    Offer("first");
    Start();
    // An unknown version must not be taken for a new one: the update and its hold stay.
    environment->Set(u"ProductVersion", u"");
    Restart();
    Start();
    EXPECT_EQ(Page(), "new");
    EXPECT_TRUE(neighbours->isHeld);
    environment->Set(u"ProductVersion", u"21.27");
    // Stands for the installer of 21.27. A rollback would put "old" here and so damage the new
    // version.
    machine.files().Write(u"C:\\Product\\page", "newer");
    // Restore the state that earlier versions left.
    auto record = Stored<UiUpdateState>(UiUpdateState::kSection, UiUpdateState::kValue).value();
    // With this flag set and version updates off, the manager is expected to turn them on again
    // when it drops the update.
    record.wasTfuEnabled = true;
    neighbours->mayUpdate = false;
    Restart();
    // Written between Restart and Start, so that the next start finds the changed record.
    Store(UiUpdateState::kSection, UiUpdateState::kValue, record);
    Start();
    EXPECT_EQ(Page(), "newer");
    EXPECT_EQ(State(), 0u);
    EXPECT_TRUE(neighbours->mayUpdate);
    EXPECT_FALSE(neighbours->isHeld);
    EXPECT_FALSE(machine.files().Exists(u"C:\\Data\\UpdatableUi\\first"));
}

// Each obstacle must leave files and state as they were, so that the next request for content can
// succeed.
TEST_F(UpdatableUiManagerTest, ReplacesNoFilesWhileTheUpdaterRunsOrLockingFails) {
    Offer("first");
    neighbours->updaterRuns = true;
    Start();
    EXPECT_EQ(State(), 0u);
    neighbours->updaterRuns = false;
    // Now the lock itself fails. The state must return to 0 rather than stay in the middle of an
    // update.
    neighbours->lockResult = tuva::eOperationCancelled;
    AskForContent();
    EXPECT_EQ(Page(), "old");
    EXPECT_EQ(State(), 0u);
    neighbours->lockResult = sOk;
    AskForContent();
    EXPECT_EQ(Page(), "new");

    Fire(&IGuiReadyEvent::OnGuiReady, 7u);
    // Withdrawing the offer calls for a rollback, which needs the same lock.
    maker->item.reset();
    neighbours->lockResult = tuva::eOperationCancelled;
    AskForContent();
    EXPECT_EQ(Page(), "new");
    // The state stays Applied, matching the files, and the rollback is tried again with the next
    // request.
    EXPECT_EQ(State(), 5u);
    neighbours->lockResult = sOk;
    AskForContent();
    EXPECT_EQ(Page(), "old");
}

TEST_F(UpdatableUiManagerTest, StopsWaitingForAUserInterfaceWithoutRollingBack) {
    Offer("first");
    neighbours->hasUi = false;
    // Start() isn't used here, because it would settle while the manager still waits for a user
    // interface to connect.
    Fire(&IStartupEvent::OnStartup, false);
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    while (Traces().find("WaitForUiConnected begin") == std::string::npos) std::this_thread::yield();
    // The flag and the event together end the wait. Set any earlier, they could keep the update
    // from getting that far.
    stopping = true;
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Settle();
    EXPECT_EQ(neighbours->restartsOfUi, 0);

    Restart();
    stopping = false;
    // The files were already replaced, so this start only has to complete the update.
    Start();
    EXPECT_EQ(State(), 5u);
    maker->item.reset();
    // While the service stops, no rollback may begin, even though the offer is gone.
    stopping = true;
    AskForContent();
    EXPECT_EQ(Page(), "new");
}

TEST_F(UpdatableUiManagerTest, LetsOnlyOneCallerLockTheModules) {
    const auto locker = Get<IProductModulesUpdateLocker>();
    InterfacePtr<IProductModulesUpdateLock> lock, other;
    EXPECT_EQ(locker->Lock(lock), sOk);
    EXPECT_EQ(locker->TryLock(other), tuva::sFalse);
    EXPECT_EQ(other, nullptr);
    EXPECT_EQ(lock->Unlock(), sOk);
    // Destroying the object after Unlock must not release again; the counter would drop to -1.
    lock.reset();
    EXPECT_EQ(neighbours->locked, 0);
    EXPECT_EQ(locker->TryLock(other), sOk);
    // Here, the destructor alone has to release the lock.
    other.reset();
    EXPECT_EQ(neighbours->locked, 0);
}

}  // namespace
}  // namespace bl::updatable_ui
