// Tests updates from the download of a new version to the result of its setup.
#include "product_update_fixture.h"
#include "setup_result.h"
#include "winapi/machine/processes.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr char kCampaign[] = "00112233-4455-6677-8899-AABBCCDDEEFF";

struct InstallationTest : ProductUpdateTest {
    void Offer() {
        Start();
        Announce(kCampaign);
        Advance(winapi::Ticks100ns(24h));
        Settle();
    }
    void SetVpn(bool disconnected) {
        Fire(&vesp::IActionDecidersOnVpnConnectionEvents::OnVpnDisconnectedChanged, disconnected);
        Settle();
    }
    void AMinutePasses() {
        Advance(winapi::Ticks100ns(1min));
        Settle();
    }
    // Simulates a last run that ended in this state, with an announcement.
    void Leave(ProductUpdateState state, StartupType kind) {
        Restart();
        messages->contents = {
            tuva::any_struct_t(::ipm::VerCheck{.contentId = "A", .newVersion = u"21.27.0.1"})};
        Store("ProductUpdate", "State", static_cast<std::uint32_t>(state));
        Store("ProductUpdate", "ContentId", string16_t(u"A"));
        Store("ProductUpdate", "ContentSource", static_cast<std::uint32_t>(ContentSource::Messages));
        Store("ProductUpdate", "RemindInDays", 7u);
        Store("ProductUpdate", "SetupPath", string16_t(FakeSetup::kPath));
        machine.files().Write(FakeSetup::kPath, "setup");
        Store("ProductUpdate", "InstallRetryCount", std::int32_t{2});
        around->startKind = kind;
    }
    void StartIn(ProductUpdateState state, StartupType kind) {
        Leave(state, kind);
        Start();
    }
    std::int32_t Retries() { return Stored<std::int32_t>("ProductUpdate", "InstallRetryCount").value_or(2); }
};

TEST_F(InstallationTest, InstallsSilentlyOnceTheVpnIsDisconnected) {
    Start();
    SetVpn(false);
    Offer();
    EXPECT_EQ(State(), WaitConflictTasks);
    EXPECT_EQ(setup->presentations, 1);
    EXPECT_EQ(setup->installations, 0);
    EXPECT_EQ(DueIn(kSystemState), 1h);

    SetVpn(true), SetVpn(false), AMinutePasses();  // switches the location
    EXPECT_EQ(State(), WaitConflictTasks);
    SetVpn(true), AMinutePasses();
    EXPECT_EQ(State(), Stage1Finished);
    EXPECT_EQ(setup->installations, 1);
    EXPECT_THAT(around->states, ElementsAre("ProductForceUpdateNeedReboot"));
    EXPECT_THAT(around->balloons, ElementsAre(0));
    EXPECT_FALSE(around->ap);
    EXPECT_EQ(around->blocks, 0);
    EXPECT_FALSE(machine.files().Exists(FakeSetup::kLog));
    EXPECT_THAT(sent->Steps(), ElementsAre(1, 2, 4));

    const auto update = Get<IProductUpdate>();
    EXPECT_EQ(update->CanStartMigration(), tuva::eNeedReboot);
    std::uint32_t category = 9;
    tuva::DateTime time;
    EXPECT_EQ(update->GetLastUpdateResult(category, time), sOk);
    EXPECT_EQ(category, 0);
    EXPECT_EQ(time.ToEpochSeconds(), tuva::DateTime::Now().ToEpochSeconds());
}

TEST_F(InstallationTest, EntersTheExpectedStateAfterEachFailure) {
    const struct {
        const char* what;
        std::function<void(FakeSetup&)> prepare;
        ProductUpdateState end;
        int installations;
        std::vector<std::uint32_t> balloons;
        std::int32_t retries = 2;
    } cases[] = {
        {"not fetched", [](auto& s) { s.downloadStatus = kDownloadFailed; }, WaitReloadDistrSchedule, 0, {}},
        {"unreadable", [](auto& s) { s.readable = tuva::eNotFound; }, WaitReloadDistrSchedule, 0, {}},
        {"no version", [](auto& s) { s.version = u""; }, WaitReloadDistrSchedule, 0, {}},
        {"another version", [](auto& s) { s.version = u"21.28"; }, WaitReloadDistrSchedule, 0, {}},
        {"another product", [](auto& s) { s.product = u"vesp"; }, WaitReloadDistrSchedule, 0, {}},
        {"later", [](auto& s) { s.choice = FakeSetup::kLater; }, WaitRemindLaterSchedule, 0, {}},
        {"no choice", [](auto& s) { s.choice.reset(); }, ShowNewVersion, 0, {}},
        {"not started", [](auto& s) { s.starts = false; }, WaitStartInstall, 1, {}, 1},
        {"no result", [](auto& s) { s.category.reset(); }, WaitStartInstall, 1, {}, 1},
        {"failed", [](auto& s) { s.category = 3; }, WaitStartInstall, 1, {}, 1},
        {"not counted", [](auto& s) { s.category = 3, s.retriable = true; }, WaitStartInstall, 1, {}, 2},
        {"never retried", [](auto& s) { s.category = 10; }, Stage1Failed, 1, {10}},
    };
    for (const auto& [what, prepare, end, installations, balloons, retries] : cases) {
        SCOPED_TRACE(what);
        const int before = setup->installations;
        prepare(*setup);
        Offer();
        EXPECT_EQ(State(), end) << ProductUpdateStateName(State());
        EXPECT_EQ(setup->installations - before, installations);
        EXPECT_EQ(std::exchange(around->balloons, {}), balloons);
        EXPECT_EQ(Retries(), retries);
        EXPECT_EQ(around->blocks, 0);
        EXPECT_TRUE(around->ap);
        EXPECT_EQ(around->states.contains("NewVersionAvailable"),
                  end == WaitRemindLaterSchedule || end == Stage1Failed);
        Withdraw();
        Fire(&IGoingToStopEvent::OnGoingToStop);
        Restart();
        Store("ProductUpdate", "State", 0u);
        setup->downloadStatus = kDownloaded, setup->readable = sOk, setup->version = u"21.27.0.1";
        setup->product = u"Vesp", setup->choice = FakeSetup::kInstall, setup->starts = true;
        setup->category = 0, setup->retriable = false;
    }
}

TEST_F(InstallationTest, DownloadsADeletedSetupAgain) {
    const auto cleanUp = [&] { std::filesystem::remove(machine.files().NativePath(FakeSetup::kPath)); };
    Start();
    SetVpn(false);
    Offer();
    ASSERT_EQ(State(), WaitConflictTasks);
    cleanUp();
    SetVpn(true), AMinutePasses();
    EXPECT_EQ(State(), WaitReloadDistrSchedule);
    EXPECT_EQ(DueIn(kReloadDistributive), 3h);
    ost::cProfileBase updater;
    updater.name = u"Updater";
    EXPECT_FALSE(Hub<ITaskStartingEvent>()->FirstAnswer(
        [](result_t each) { return Failed(each); }, &ITaskStartingEvent::OnTaskStarting, updater, nullptr));
    Fire(&ITaskFinishedOrBasesUpdatedEvent::OnTaskFinishedOrBasesUpdated, updater);

    // The user can continue sooner.
    setup->choice = FakeSetup::kLater;
    const auto update = Get<IProductUpdate>();
    EXPECT_EQ(update->OnUiButton(UiButton::ProblemListUpdate), tuva::sFalse);
    Settle();
    EXPECT_EQ(State(), WaitRemindLaterSchedule);
    EXPECT_EQ(setup->presentations, 2);

    cleanUp();
    EXPECT_EQ(update->OnUiButton(UiButton::ProblemListUpdate), tuva::sFalse);
    Settle();
    EXPECT_EQ(State(), WaitRemindLaterSchedule);
    EXPECT_EQ(setup->downloads, 3);

    cleanUp();
    Advance(winapi::Ticks100ns(7 * 24h));
    EXPECT_EQ(State(), WaitReloadDistrSchedule);
    setup->choice = FakeSetup::kInstall;
    Advance(winapi::Ticks100ns(3h));
    EXPECT_EQ(State(), Stage1Finished);
}

TEST_F(InstallationTest, ContinuesAnInstallationWhenUpdatesAreDisabled) {
    around->userIsThere = false;
    const std::pair<ProductUpdateState, ProductUpdateState> cases[] = {
        {WaitRemindLaterSchedule, Disabled},        {Stage1Failed, Disabled},
        {WaitShowNewVersion, WaitShowNewVersion},   {WaitStartInstall, WaitStartInstall},
        {WaitInteractInstRes, WaitInteractInstRes}, {Stage1Finished, Stage1Finished}};
    for (const auto& [before, after] : cases) {
        StartIn(before, StartupType::NotFirstStartInSession);
        Get<IVersionUpdateHold>()->HoldVersionUpdates(true);
        Settle();
        EXPECT_EQ(State(), after) << ProductUpdateStateName(before);
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }
}

TEST_F(InstallationTest, ResumesFromTheStateOfTheLastRun) {
    around->silent = true;
    around->userIsThere = false;
    constexpr auto kRestart = StartupType::NotFirstStartInSession,
                   kReboot = StartupType::FirstStartAfterReboot;
    const struct {
        ProductUpdateState before;
        StartupType start;
        ProductUpdateState after;
        int blocks = 0;
    } cases[] = {
        {WaitRemindLaterSchedule, kRestart, WaitRemindLaterSchedule},
        {DownloadDistrSilent, kRestart, WaitReloadDistrSchedule},
        {ShowNewVersion, kReboot, WaitRemindLaterSchedule},
        {WaitSilentInstRes, kRestart, WaitStartInstall},
        {WaitSilentInstRes, kReboot, WaitStartInstall},
        {WaitInteractInstRes, kRestart, WaitInteractInstRes},
        {WaitInteractInstRes, kReboot, WaitRemindLaterSchedule},
        {Stage1Finished, kReboot, Stage1Finished},
        {Stage1Failed, kReboot, Stage1Failed},
        {WaitConflictTasks, kRestart, WaitStartInstall},
        {WaitShowNewVersion, kRestart, WaitShowNewVersion},
        {WaitSbsEnabled, kRestart, WaitFirstNtfSchedule},
        {Stage1FailedWaitSbs, kRestart, WaitStartInstall},
    };
    for (const auto& [before, start, after, blocks] : cases) {
        SCOPED_TRACE(ProductUpdateStateName(before));
        StartIn(before, start);
        EXPECT_EQ(State(), after) << ProductUpdateStateName(State());
        EXPECT_EQ(around->blocks, blocks);
        Fire(&IGoingToStopEvent::OnGoingToStop);
        EXPECT_EQ(around->blocks, 0);
    }
}

TEST_F(InstallationTest, WatchesASetupThatOutlivedTheLastRun) {
    const struct {
        ProductUpdateState before;
        UpdateRegistryLocation result;
        ProductUpdateState after;
        int blocks;
    } cases[] = {{WaitSilentInstRes, MakeProductRegistryLocation(*locator), Stage1Finished, 1},
                 {WaitInteractInstRes, MakeSetupResultLocation(*locator), Stage1Failed, 0}};
    for (const auto& [before, result, after, blocks] : cases) {
        const std::uint32_t process = machine.processes().Add({.path = FakeSetup::kPath});
        Leave(before, StartupType::NotFirstStartInSession);
        Launch();
        EXPECT_EQ(Get<IProductUpdate>()->CanStartMigration(), tuva::eProhibited);
        EXPECT_EQ(around->blocks, blocks);
        setup->Report(result, after == Stage1Finished ? 0 : 3, 0, true);
        machine.processes().End(process);
        Settle();
        EXPECT_EQ(State(), after);
        EXPECT_EQ(around->blocks, 0);
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }
}

TEST_F(InstallationTest, DiscardsSetupResultsWhenTheOfferIsWithdrawn) {
    setup->choice = FakeSetup::kLater;
    Offer();
    Withdraw();
    RestartProduct();
    std::uint32_t category = 0;
    tuva::DateTime time;
    EXPECT_EQ(Get<IProductUpdate>()->GetLastUpdateResult(category, time), tuva::sFalse);
}

TEST_F(InstallationTest, KeepsThePresentedVersionWhenANewerOfferIsWithdrawn) {
    setup->choice.reset();
    Offer();
    Announce("B", u"21.28");
    Announce(kCampaign);
    EXPECT_EQ(Get<IProductUpdate>()->OnUiButton(UiButton::RemindMeLater), sOk);
    Settle();
    EXPECT_EQ(State(), WaitRemindLaterSchedule);
    EXPECT_EQ(ContentId(), string16_t(tuva::text::Cast<string16_t>(std::string_view(kCampaign))));
}

TEST_F(InstallationTest, RepeatsAScheduleThatFiresDuringTheStop) {
    StartIn(WaitConflictTasks, StartupType::NotFirstStartInSession);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Fire(&IScheduledEvent::OnScheduledEvent, kStartInstall);
    Restart();
    Start();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_TRUE(DueIn(kStartInstall));
}

TEST_F(InstallationTest, AnswersQueriesAndStopsWhileASetupIsRunning) {
    StartIn(WaitInteractInstRes, StartupType::NotFirstStartInSession);
    const std::uint32_t process = machine.processes().Add({.path = u"C:\\setup.exe"});
    const auto update = Get<IProductUpdate>();
    EXPECT_EQ(update->OnSetupStarted(process), sOk);
    EXPECT_EQ(update->CanStartMigration(), tuva::eProhibited);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Restart();
    EXPECT_EQ(State(), WaitInteractInstRes);
}

TEST_F(InstallationTest, WatchesOnlyTheLatestSetupOfTheUserInterface) {
    StartIn(WaitInteractInstRes, StartupType::NotFirstStartInSession);
    const std::uint32_t process = machine.processes().Add({.path = u"C:\\setup.exe"});
    const auto update = Get<IProductUpdate>();
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(update->OnSetupStarted(process), sOk);  // more often than there are threads
    setup->Report(MakeSetupResultLocation(*locator), 3, 0, false);
    EXPECT_EQ(update->OnSetupStarted(FakeSetup::kGone), sOk);
    Settle();
    EXPECT_EQ(State(), Stage1Failed);
}

TEST_F(InstallationTest, RetriesWhenTheRebootBringsNoNewVersionWithinADay) {
    StartIn(Stage1Finished, StartupType::NotFirstStartInSession);
    EXPECT_FALSE(DueIn(kSecondStage));
    StartIn(Stage1Finished, StartupType::FirstStartAfterReboot);
    EXPECT_THAT(around->states, testing::Contains("ProductForceUpdateNeedReboot"));
    Advance(winapi::Ticks100ns(23h));
    RestartProduct();
    EXPECT_EQ(DueIn(kSecondStage), 1h);
    Advance(winapi::Ticks100ns(1h));
    Settle();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_EQ(Retries(), 1);
    EXPECT_TRUE(around->ap);
    EXPECT_THAT(around->states, testing::Not(testing::Contains("ProductForceUpdateNeedReboot")));
    Withdraw();
    EXPECT_EQ(State(), WaitForNewVersion);
}

struct IntrusionDetectionTest : InstallationTest {
    IntrusionDetectionTest() {
        auto settings = std::make_unique<ost::IdsSettings>();
        settings->enabled = 1;
        ost::cProfileEx profile;
        profile.name = u"ids";
        profile.cfg.settings = std::move(settings);
        framework->AddProfile("Product", profile);
        Offer();
        EXPECT_EQ(State(), Stage1Finished);
        EXPECT_FALSE(IsOn());
    }
    bool IsOn() {
        ost::IdsSettings ids;
        EXPECT_EQ(taskManager->GetProfileInfo("ids", ids), ost::sOk);
        return ids.enabled != 0;
    }
};

TEST_F(IntrusionDetectionTest, ResumesWhenTheInstallationFails) {
    RestartProduct();
    EXPECT_FALSE(IsOn());
    Advance(winapi::Ticks100ns(24h));
    Settle();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_TRUE(IsOn());
}

TEST_F(IntrusionDetectionTest, ResumesWhenTheServiceWasKilledDuringTheInstallation) {
    // The service was killed before it stored the end of the first stage, so it does that now.
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Restart();
    Store("ProductUpdate", "State", static_cast<std::uint32_t>(WaitSilentInstRes));
    setup->Report(MakeProductRegistryLocation(*locator), 0, 0, true);
    Start();
    ASSERT_EQ(State(), Stage1Finished);
    EXPECT_FALSE(IsOn());
    RestartProduct();
    Advance(winapi::Ticks100ns(24h));
    Settle();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_TRUE(IsOn());
}

TEST_F(IntrusionDetectionTest, ResumesWhenTheUserTurnsItOnBeforeTheReboot) {
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Restart();
    Store("", "AreIdsDisabled", false);  // as if intrusion detection had been off before the installation
    Start();
    ost::IdsSettings wanted;
    wanted.enabled = 1;
    Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, "ids", wanted, 1,
         ost::CustomizeReason::SettingsChange, nullptr);
    EXPECT_EQ(wanted.enabled, 0);
    Advance(winapi::Ticks100ns(24h));
    Settle();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_TRUE(IsOn());
}

TEST_F(IntrusionDetectionTest, StaysOffWhenTheUserTurnsItOffInTheNewVersion) {
    Fire(&IGoingToStopEvent::OnGoingToStop);
    environment->Set(u"ProductVersion", u"21.27.0.1");
    Restart();
    messages->contents.clear();
    Start();
    EXPECT_TRUE(IsOn());
    ost::IdsSettings off;
    EXPECT_EQ(taskManager->SetProfileInfo("ids", off, nullptr, 0), ost::sOk);
    setup->category = 3, setup->version = u"21.28.0.1";
    Announce("11112233-4455-6677-8899-AABBCCDDEEFF", u"21.28.0.1");
    Advance(winapi::Ticks100ns(24h));
    Settle();
    EXPECT_EQ(State(), WaitStartInstall);
    EXPECT_FALSE(IsOn());
}

// Users can write to the result key of setups that run as the user.
TEST_F(InstallationTest, IgnoresOtherSetupResultsDuringASilentInstallation) {
    const std::uint32_t process = machine.processes().Add({.path = FakeSetup::kPath});
    Leave(WaitSilentInstRes, StartupType::NotFirstStartInSession);
    Launch();
    setup->Report(MakeSetupResultLocation(*locator), 0, 0, true);
    EXPECT_EQ(Get<IProductUpdate>()->OnSetupStarted(FakeSetup::kGone), sOk);
    machine.processes().End(process);
    Settle();
    EXPECT_EQ(State(), WaitStartInstall) << "its own setup has left no result";
}

TEST_F(InstallationTest, LetsTheUserRunTheSetup) {
    StartIn(Stage1Failed, StartupType::NotFirstStartInSession);
    const auto update = Get<IProductUpdate>();
    EXPECT_EQ(update->OnUiButton(UiButton::ProblemListUpdate), sOk);
    EXPECT_EQ(State(), WaitInteractInstRes);
    string16_t path, arguments;
    EXPECT_EQ(update->GetSetupCommandLine(SetupStart::Interactive, path, arguments), sOk);
    EXPECT_EQ(arguments,
              u" /u /p\"INSTALLED_BY_TFU_CAMPAIGN_ID=A\"  /rSoftware\\NorvaneLab\\ProductUpdate_vesp");
    setup->Report(MakeSetupResultLocation(*locator), 42, 0, false);
    EXPECT_EQ(update->OnSetupStarted(FakeSetup::kGone), sOk);
    Settle();
    EXPECT_EQ(State(), Stage1Failed);
    std::uint32_t category = 0;
    tuva::DateTime time;
    EXPECT_EQ(update->GetLastUpdateResult(category, time), sOk);
    EXPECT_EQ(category, SetupResult::kUnknown);
    EXPECT_EQ(update->GetSetupCommandLine(SetupStart::WithProgress, path, arguments), sOk);
    EXPECT_EQ(arguments, u" -showUpdateProgress");
}

TEST_F(InstallationTest, ReportsTheLogsOfAFailedInstallation) {
    environment->Set(u"ProductUpdateTest", u"1");
    Store("ProductUpdate", "LastErrorReportCreated", tuva::DateTime::FromEpochSeconds(4'000'000'000));
    setup->category = 10;
    Offer();
    EXPECT_EQ(State(), Stage1Failed);
    EXPECT_THAT(around->reported, ElementsAre(FakeSetup::kLog));
    EXPECT_EQ(around->reportType, ErrorReportType::Update);
}

}  // namespace
}  // namespace bl::product_update
