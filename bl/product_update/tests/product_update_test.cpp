#include "product_update_fixture.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST_F(ProductUpdateTest, KeepsWaitingAcrossRestarts) {
    around->silent = true;  // prevents downloads
    Start();
    Announce("A");
    EXPECT_EQ(State(), WaitFirstNtfSchedule);
    EXPECT_EQ(Stored<std::uint32_t>("ProductUpdate", "RemindInDays"), 7);
    // At least a day after the first start.
    EXPECT_EQ(DueIn(kFirstNotification), 24h);

    Advance(winapi::Ticks100ns(1h));
    RestartProduct();
    EXPECT_EQ(State(), WaitFirstNtfSchedule);
    EXPECT_EQ(DueIn(kFirstNotification), 23h);
    Advance(winapi::Ticks100ns(23h));
    EXPECT_EQ(State(), WaitStartDownload);
    EXPECT_EQ(DueIn(kSystemState), 1h);

    RestartProduct();
    EXPECT_EQ(State(), WaitReloadDistrSchedule);
    EXPECT_EQ(DueIn(kReloadDistributive), 3h);
    EXPECT_EQ(DueIn(kSystemState), std::nullopt);
    Advance(winapi::Ticks100ns(3h));
    EXPECT_EQ(State(), WaitStartDownload);
}

TEST_F(ProductUpdateTest, SpreadsTheFirstNotificationAcrossInstallations) {
    Start();
    Announce("A", u"22", 5);  // two days, because the hash of PCID is 7
    EXPECT_EQ(DueIn(kFirstNotification), 48h);
    Announce("B", u"22", 0xFFFFFFFF);
    EXPECT_EQ(DueIn(kFirstNotification), 7 * 24h);
    environment->Set(u"PCID", u"FFFFFFFE-0000-0000-0000-000000000000");
    Announce("C", u"22", 0xFFFFFFFF);
    EXPECT_GT(DueIn(kFirstNotification).value(), 365 * 24h);
}

TEST_F(ProductUpdateTest, FollowsOneAnnouncementAtATime) {
    Start();
    Announce("old", u"21.26.1.404");
    EXPECT_EQ(State(), WaitForNewVersion);
    EXPECT_EQ(ContentId(), u"");
    machine.files().Write(u"C:\\Temp\\Setup\\setup.exe", "of the running version");
    Announce("A");
    EXPECT_FALSE(machine.files().Exists(u"C:\\Temp\\Setup"));
    Announce("A", u"30.0");  // already known
    EXPECT_EQ(Stored<string16_t>("ProductUpdate", "NewVersion"), u"21.27.0.1");
    machine.files().Write(u"C:\\Temp\\Setup\\setup.exe", "old");
    Announce("B", u"21.28");
    EXPECT_EQ(ContentId(), u"B");
    EXPECT_FALSE(machine.files().Exists(u"C:\\Temp\\Setup"));
    EXPECT_EQ(State(), WaitFirstNtfSchedule);

    // Other folders with this name must not be deleted.
    environment->Set(u"Temp", u"");
    machine.files().Write(u"Setup\\other.txt", "keep");
    Announce("C", u"1.0");
    EXPECT_TRUE(machine.files().Exists(u"Setup\\other.txt"));
    EXPECT_EQ(State(), WaitForNewVersion);
    EXPECT_EQ(ContentId(), u"");
    EXPECT_EQ(DueIn(kFirstNotification), std::nullopt);
    Announce("D");
    Announce("", u"22");  // without an ID, it only withdraws
    EXPECT_EQ(State(), WaitForNewVersion);
    Announce("D");
    Withdraw();
    EXPECT_EQ(State(), WaitForNewVersion);
}

TEST_F(ProductUpdateTest, DropsTheAnnouncementWhenUpdatesAreDisabled) {
    Start();
    Announce("A");
    const auto control = Get<IVersionUpdateSwitch>();
    EXPECT_TRUE(control->GetVersionUpdateEnabled());
    EXPECT_EQ(control->SetVersionUpdateEnabled(false), sOk);
    Settle();
    EXPECT_FALSE(control->GetVersionUpdateEnabled());
    EXPECT_EQ(State(), Disabled);
    EXPECT_EQ(ContentId(), u"");

    machine.Fail("RegSetValueExW", {.error = 5, .about = "IsVersionUpdateEnabled"});
    EXPECT_EQ(control->SetVersionUpdateEnabled(true), tuva::eAccessDenied);
    EXPECT_EQ(control->SetVersionUpdateEnabled(true), sOk);
    Settle();
    EXPECT_EQ(State(), WaitFirstNtfSchedule);  // the announcement is still valid

    agreements->Answer("Eula", false);
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, ost::cBLSettings(), ost::cBLSettings());
    Settle();
    EXPECT_EQ(State(), Disabled);
    agreements->Answer("Eula", true);
    Fire(&licensing::agreements::IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
         agreements::AgreementAcceptanceFact{.agreementId = "Eula", .accepted = true});
    Settle();
    EXPECT_EQ(State(), WaitFirstNtfSchedule);
}

// A killed service can leave the first four of these states. The last two are invalid.
TEST_F(ProductUpdateTest, RecoversFromInterruptedChanges) {
    messages->contents = {tuva::any_struct_t(
        ::ipm::VerCheck{.contentId = "A", .newVersion = u"21.27", .distributiveUrl = u"url"})};
    struct {
        ProductUpdateState state;
        const char16_t* id;
        ContentSource source;
    } const cases[] = {{WaitForNewVersion, u"A", ContentSource::Messages},    // stored, but not started
                       {WaitForNewVersion, u"", ContentSource::Messages},     // partly stored
                       {WaitFirstNtfSchedule, u"", ContentSource::Messages},  // partly removed
                       {WaitStartDownload, u"", ContentSource::None},         // removed
                       {Stopped, u"", ContentSource::None},                   // never stored
                       {ProductUpdateState{77}, u"A", ContentSource::Messages}};
    for (const auto& [state, id, source] : cases) {
        Restart();
        Store("ProductUpdate", "State", static_cast<std::uint32_t>(state));
        Store("ProductUpdate", "ContentId", string16_t(id));
        Store("ProductUpdate", "ContentSource", static_cast<std::uint32_t>(source));
        Store("ProductUpdate", "DistributiveUrl", string16_t());
        Start();
        EXPECT_EQ(State(), WaitFirstNtfSchedule) << ProductUpdateStateName(state);
        EXPECT_EQ(Stored<string16_t>("ProductUpdate", "DistributiveUrl"), u"url");
        EXPECT_TRUE(DueIn(kFirstNotification));
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }

    Restart();  // between two states
    Store("ProductUpdate", "State", static_cast<std::uint32_t>(CheckNeedStartDownloadImmediately));
    Start();
    EXPECT_EQ(State(), WaitFirstNtfSchedule);
    EXPECT_TRUE(DueIn(kFirstNotification));
}

TEST_F(ProductUpdateTest, EndsTheUpdateWhenItsVersionIsRunning) {
    for (const ProductUpdateState state : {Stage1Finished, WaitStartInstall}) {
        Restart();
        Store("ProductUpdate", "State", static_cast<std::uint32_t>(state));
        Store("ProductUpdate", "ContentId", string16_t(u"A"));
        Store("ProductUpdate", "ContentSource", static_cast<std::uint32_t>(ContentSource::Messages));
        Store("ProductUpdate", "NewVersion", string16_t(u"21.26.1.404"));
        Start();
        EXPECT_EQ(State(), WaitForNewVersion);
        EXPECT_EQ(ContentId(), u"");
        EXPECT_TRUE(around->ap);
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }
}

TEST_F(ProductUpdateTest, AnswersCallersBeforeTheStartAndAfterTheStop) {
    const auto update = Get<IProductUpdate>();
    EXPECT_EQ(update->CanStartMigration(), sOk);  // before the start
    EXPECT_EQ(update->OnUiButton(UiButton::ProblemListUpdate), sOk);
    Start();
    EXPECT_EQ(update->CanStartMigration(), sOk);
    EXPECT_EQ(update->OnUiButton(UiButton::ProblemListUpdate), sOk);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(update->CanStartMigration(), sOk);
}

TEST_F(ProductUpdateTest, ReleasesTheLockWhenATaskIsRefused) {
    const auto start = [&](const char* name, result_t others) {
        ost::cProfileBase task;
        task.name = ost::String(name);
        const auto answer = Hub<ITaskStartingEvent>()->FirstAnswer(
            [](result_t each) { return Failed(each); }, &ITaskStartingEvent::OnTaskStarting, task, nullptr);
        Fire(&ITaskStartDecidedEvent::OnTaskStartDecided, task, nullptr, others);
        return answer.value_or(sOk);
    };
    Start();
    EXPECT_EQ(start("Updater", tuva::eNotReady), sOk);
    EXPECT_THAT(Traces(), testing::HasSubstr("UpdaterStatus\tStop"));
}

TEST_F(ProductUpdateTest, ReportsAFailedRemovalOfThePreviousVersion) {
    machine.files().Write(u"C:\\Logs\\uninstall.log", "failed");
    Store("PreviousVersionUninstallFailedNotifier", "IsPrevVerUninstFailed", true);
    Store("PreviousVersionUninstallFailedNotifier", "PrevVerUninstLogPath",
          string16_t(u"C:\\Logs\\uninstall.log"));
    Store("ProductUpdate", "State", static_cast<std::uint32_t>(Stage1Finished));
    Start();
    EXPECT_THAT(around->reported, ElementsAre(u"C:\\Logs\\uninstall.log"));
    EXPECT_FALSE(machine.files().Exists(u"C:\\Logs\\uninstall.log"));

    // Drivers aren't updated in this state.
    EXPECT_FALSE(around->ap);
    const auto isAllowed = [&](std::u16string_view name) {
        return !Hub<IComponentFilterEvent>()->FirstAnswer(std::logical_not(),
                                                          &IComponentFilterEvent::IsComponentAllowed, name);
    };
    EXPECT_FALSE(isAllowed(u"SIDRV"));
    EXPECT_TRUE(isAllowed(u"sidrv"));
    RestartProduct();
    EXPECT_EQ(around->reported.size(), 1);
    EXPECT_EQ(State(), Stage1Finished);
}

}  // namespace
}  // namespace bl::product_update
