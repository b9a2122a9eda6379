// Tests scheduled runs, their results, and rollbacks.
#include "bl/updater/components_updater.h"
#include "host/framework/store.h"
#include "testing/loopback_server.h"
#include "update_test.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/clock.h"
#include "winapi/sync.h"

namespace host::updater {
namespace {

using namespace std::chrono_literals;
using ost::TaskState;
using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::Not;
using vesp::LoopbackServer;

// Drives the whole product through console commands under a simulated clock, and checks when
// update runs start, what they install and how a rollback undoes them. A test publishes files,
// moves the clock and compares what the console prints, what the listener heard and what lies on
// the simulated disk. Events arrive from Listen() on, and reading them empties the list, so each
// count covers the time since the previous one. ServerRunsTest adds a loopback server with a
// signed index, whose answer can stop in the middle of a file.
struct UpdateRunsTest : UpdateTest {
    // Returns the rest of the line with this label.
    std::string Said(std::string_view command, const std::string& label) {
        // The added line break lets a label on the first line match too, while a label inside a
        // line doesn't.
        const std::string text = "\n" + Run(command);
        const std::size_t line = text.find("\n" + label + ":");
        if (line == text.npos) return "";
        // Skips the line break, the label and the colon, for "Next run" 1 + 8 + 1 characters, and
        // then the padding.
        const std::size_t begin = text.find_first_not_of(' ', line + label.size() + 2);
        return text.substr(begin, text.find('\n', begin) - begin);
    }
    std::string NextRun() { return Said("updates", "Next run"); }
    // Counts runs started by the schedule and by the test alike. Heard() drops the other events
    // too, so a test that needs them must read them first.
    std::ptrdiff_t TakeRuns() { return std::ranges::count(Heard(), "started"); }

    void PublishFile(const std::string& component, const std::u16string& name, const std::string& content) {
        machine.files().Write(u"C:\\" + name, content);
        EXPECT_THAT(Run("publish " + component + " " + machine.files().NativePath(u"C:\\" + name).string()),
                    HasSubstr("is published"));
    }
    // The console prints nothing even when the rollback fails, so the outcome comes from the
    // task's profile.
    tuva::result_t RollBack() {
        EXPECT_EQ(Run("task RollbackUpdate start"), "");
        ost::cProfile task;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("RollbackUpdate", task), ost::sOk);
        return ost_tuva::OstrelErrorToTuvaResult(ost::error_t{task.result});
    }
};

TEST_F(UpdateRunsTest, RunsOnScheduleAndInstallsOnlyNeededComponents) {
    Listen();
    EXPECT_EQ(NextRun(), "in 15 min, if the Internet is available");
    EXPECT_EQ(Said("updates", "Filter"),
              "app=vesp 21.26.1.404:lang=en-US;de;fr:patch=0:arch=i386:sysarch=x64:os=Win-1000-W-0");
    EXPECT_EQ(Said("updates", "Automatic"), "yes, 2 h after a success and 20 min after a failure");
    Run("clock +15m");
    // Nothing is published yet and no server answers, so the first run fails and the shorter
    // period applies.
    EXPECT_EQ(Said("updates", "Last run"), "0 min ago, failed: can't connect");
    EXPECT_EQ(Said("status", "Alerts"), "SomeBasesNeedUpdate");
    EXPECT_EQ(NextRun(), "in 20 min, if the Internet is available");
    // The runs come at minute 15 and, 20 min after that failure, at minute 35. These steps end at
    // minute 54, just before the third run.
    for (int minute = 0; minute < 39; ++minute) Run("clock +1m");
    EXPECT_EQ(TakeRuns(), 2);

    PublishFile("DOV21", u"wanted", "1");
    // Offer() goes around the console, which refuses component names that it doesn't know.
    Offer(u"OTHER", {.name = u"other"}, "2");
    Run("clock +1m");
    EXPECT_EQ(Read(Base(u"wanted")) + Read(Base(u"other")), "1");
    EXPECT_EQ(Said("status", "Alerts"), "");
    EXPECT_EQ(NextRun(), "in 2 h");
    EXPECT_EQ(TakeRuns(), 1);

    Run("clock +110m");
    // 10 min of the 2 h are left here, yet the restart puts the next run 15 min after the start.
    // The time and result of the last run survive.
    Restart();
    EXPECT_EQ(Said("updates", "Last run"), "1 h 50 min ago, completed");
    EXPECT_EQ(NextRun(), "in 15 min");
}

// A period that ends during sleep doesn't start a run at the wake-up; the run waits for another 15
// min. The 3 h of sleep exceed both the first delay and the 2 h after a success.
TEST_F(UpdateRunsTest, DelaysScheduledRunsAfterSleep) {
    PublishFile("DOV21", u"a", "1");
    Listen();
    for (int sleep = 0; sleep < 2; ++sleep) {  // before the first run, and after it
        Run("suspend"), Run("clock +3h"), Run("wake"), Run("clock +14m");
        EXPECT_EQ(TakeRuns(), 0);
        Run("clock +1m");
        EXPECT_EQ(TakeRuns(), 1);
    }
    Run("suspend"), Run("clock +3h"), Run("wake");
    // A run started by the user replaces the delayed one and begins a new period of 2 h, so 119
    // min later it is still the only one.
    EXPECT_EQ(Update(), tuva::sOk);
    Run("clock +119m");
    EXPECT_EQ(TakeRuns(), 1);
}

TEST_F(UpdateRunsTest, WaitsForTheInternetUnlessAFolderProvidesUpdates) {
    Listen();
    Run("net off"), Run("clock +1h");
    EXPECT_EQ(TakeRuns(), 0);
    EXPECT_EQ(Said("status", "Alerts") + NextRun(), "due, if the Internet is available");
    // The overdue run starts without a move of the clock. It fails, as no server answers, so the
    // next one is due 20 min later.
    Run("net on");
    EXPECT_EQ(TakeRuns(), 1);

    Run("net off");
    PublishFile("DOV21", u"a", "1");
    Run("clock +21m");
    EXPECT_EQ(TakeRuns(), 1);
    EXPECT_EQ(Read(Base(u"a")), "1");
}

// The file of a hotfix is replaced during the run, but its name joins the build only after a
// reboot; a restart of the product isn't enough.
TEST_F(UpdateRunsTest, ActivatesHotfixesAfterARebootAndRollsThemBack) {
    const std::u16string binary = PathIn(kProductFolder, u"hotfix-A.dll");
    machine.files().Write(binary, "before");
    Value<tuva::string16_t>("", "ProductHotfix") = u"Earlier";
    // The dot joins the names of several hotfixes, as in A.Earlier below, so a single name can't
    // contain one.
    EXPECT_THAT(Run("publish hotfix A.B"), HasSubstr("a hotfix can't be named A.B"));
    Run("publish hotfix A");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(ReadAsUser(binary), "hotfix A\n");
    Restart();
    EXPECT_THAT(Said("status", "Build"), HasSubstr("hotfix Earlier"));
    Stop();
    machine.clock().Advance(1min);
    machine.Reboot();
    // ReadAsUser() reads with the rights of this user, who has to log on again after the reboot.
    machine.accounts().LogOn(u"User", 1);
    Start();
    EXPECT_THAT(Said("status", "Build"), HasSubstr("hotfix A.Earlier"));

    Listen();
    EXPECT_EQ(RollBack(), tuva::sOk);
    EXPECT_EQ(ReadAsUser(binary), "before");
    // A rollback sends the same events as an update, but no check info, and names the component
    // DOV21NTR.
    EXPECT_THAT(Heard(),
                ElementsAre("started", "installing DOV21NTR", "checking DOV21NTR", "updating DOV21NTR",
                            "installed DOV21NTR", "finished", "RollbackUpdate 6/2"));
    EXPECT_THAT(listener->last.files,
                ElementsAre(FieldsAre(u"hotfix-A.dll", kProductFolder, 1, u"", 0, false, u"DOV21NTR")));
    EXPECT_THAT(Said("status", "Build"), HasSubstr("hotfix Earlier"));
    // One rollback uses up the kept files, so a second one in a row finds nothing and changes
    // nothing.
    EXPECT_EQ(RollBack(), tuva::eNotFound);
    EXPECT_THAT(Run("updates"), HasSubstr("rollback 0 min ago, failed: Not found"));
    EXPECT_EQ(ReadAsUser(binary), "before");
    EXPECT_EQ(CountFiles(PathIn(kDataFolder, u"Updater\\Replaced")), 0);
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(ReadAsUser(binary), "hotfix A\n");
}

TEST_F(UpdateRunsTest, RestoresTheLostNameOfAHotfix) {
    const auto pending = [&] { return Value<tuva::string16_t>("", "ProductHotfixNew"); };
    Run("publish hotfix A");
    EXPECT_EQ(Update(), tuva::sOk);
    pending() = u"";  // as after a crash before the end of the run
    // This run has no file to replace, yet it stores the name again. It also keeps the record of
    // the first run, so the rollback below can still remove the file.
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(pending().Get(), u"A");
    EXPECT_EQ(RollBack(), tuva::sOk);
    EXPECT_EQ(pending().Get(), u"");
    EXPECT_FALSE(machine.files().Exists(PathIn(kProductFolder, u"hotfix-A.dll")));

    EXPECT_EQ(Update(), tuva::sOk);
    Run("upgrade");
    Restart();
    EXPECT_EQ(NextRun(), "in 15 min");  // the upgrade has deleted the time of the last run
    EXPECT_EQ(pending().Get(), u"");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(pending().Get(), u"A");
}

TEST_F(UpdateRunsTest, RequestsTheSameRestartForARollback) {
    machine.files().Write(u"C:\\a", "new");
    Run("publish DOV21 " + machine.files().NativePath(u"C:\\a").string() + " restart_gui");
    // Update() and RollBack() expect no output, so the tasks are started directly here.
    for (const auto* task : {"task Updater start", "task RollbackUpdate start"})
        EXPECT_THAT(Run(task), HasSubstr("The user interface needs a restart"));
    EXPECT_FALSE(machine.files().Exists(Base(u"a")));
}

TEST_F(UpdateRunsTest, RollsBackFilesReplacedByAnEarlierVersion) {
    machine.files().Write(Base(u"a"), "new");
    // Writes the record by hand in its stored format, with fields separated by tabs. The last
    // field is empty, and the rollback deletes the file instead of putting an old one back.
    tuva::Check(SaveStore(tuva::string16_t(PathIn(kDataFolder, u"Updater\\replaced.dat")),
                          "done\tDOV21\t" + tuva::text::Utf16ToUtf8(Base(u"a")) + "\t\n"));
    EXPECT_EQ(RollBack(), tuva::sOk);
    EXPECT_FALSE(machine.files().Exists(Base(u"a")));
}

TEST_F(UpdateRunsTest, ChangesNoFilesWhenARollbackFails) {
    machine.files().Write(Base(u"a"), "old");
    PublishFile("VESP", u"a", "new");
    PublishFile("VESP", u"b", " and more");
    // Gives "old" before the update and "new and more" after it. A mix of both states equals
    // neither text.
    const auto files = [&] { return Read(Base(u"a")) + Read(Base(u"b")); };
    ASSERT_EQ(Update(), tuva::sOk);
    Listen();
    listener->check = [](auto&) { return tuva::eBasesCorrupted; };
    EXPECT_EQ(RollBack(), tuva::eBasesCorrupted);
    listener->check = {};
    // Moves fail at a different path in each pass. The rollback may succeed or not, but the files
    // must fit its result: all old after a success, all new after a failure.
    for (const auto* about : {"Bases\\b", ".copy", "files.dat", "replaced.dat"}) {
        machine.Fail("MoveFileExW", {.error = 112, .about = about});
        const bool failed = Failed(RollBack());
        winapi::ForgetFaults();
        EXPECT_EQ(files(), failed ? "new and more" : "old") << about;
        // Brings the updated state back for the next pass, whichever way the rollback went.
        ASSERT_EQ(Update(), tuva::sOk);
    }
    EXPECT_EQ(RollBack(), tuva::sOk);
    EXPECT_EQ(files(), "old");
    EXPECT_FALSE(machine.files().Exists(Base(u"b")));
}

TEST_F(UpdateRunsTest, ReportsEachPatchOnce) {
    Run("agreements accept Zeph");
    Run("publish patch 1.0.1");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Update(), tuva::sOk);
    const std::string sent = Run("statistics");
    EXPECT_THAT(sent, ContainsRegex("0xd387767f [^\n]*installResult"));
    // The first and the last match are the same, so the second run has sent no further report.
    // Both searches also agree when nothing is found, which the previous check rules out.
    EXPECT_EQ(sent.find("0xd387767f"), sent.rfind("0xd387767f"));
}

TEST_F(UpdateRunsTest, ReportsInstalledAndFailedUpdatesToStatistics) {
    Run("agreements accept Zeph");
    const auto installed = [&] { return Value<tuva::string16_t>("Statistics", "InstalledUpdateDate").Get(); };
    PublishFile("DOV21", u"a", "1");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(installed(), u"2026-01-05 09:00:00");
    EXPECT_THAT(Traces(), HasSubstr("(0x05dcff00) for ErrorInfo was sent. Status: 0x00000001"));

    machine.clock().Advance(1min);
    PublishFile("DOV21", u"a", "2");
    Listen();
    listener->check = [](auto&) { return tuva::eBasesCorrupted; };
    EXPECT_EQ(Update(), tuva::eBasesCorrupted);
    // The failed run leaves the date of the last success alone. In the trace, the date of the
    // server is a minute later, when the second file was published.
    EXPECT_EQ(installed(), u"2026-01-05 09:00:00");
    EXPECT_THAT(Traces(), HasSubstr("[update_date_local=2026-01-05 09:00:00];"
                                    "[update_date_server=2026-01-05 09:01:00];"));
}

TEST_F(UpdateRunsTest, VerifiesFilesOnTheDiskAfterACrash) {
    PublishFile("DOV21", u"a", "good");
    ASSERT_EQ(Update(), tuva::sOk);
    // The new content has the same length of four bytes. An ordinary run leaves it in place, but
    // replaces a file that is missing.
    machine.files().Write(Base(u"a"), "evil");
    Restart();
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), "evil");
    std::filesystem::remove(machine.files().NativePath(Base(u"a")));
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), "good");

    machine.files().Write(Base(u"a"), "evil");
    // A stored crash date makes the next run check the contents as well.
    Value<tuva::DateTime>("UpdateController", "LastCrash") = tuva::DateTime::Now();
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), "good");
}

TEST_F(UpdateRunsTest, SkipsComponentsThatTheProductExcludes) {
    using namespace product_platform;
    struct Checker final : tuva::Implements<IComponentsUpdateChecker> {
        tuva::result_t ShouldUpdateComponent(std::string_view name, IComponentInformation*,
                                             IComponentInformation&) override {
            // sFalse skips the component without an error, so the run still succeeds and installs
            // the other one.
            return name == "VESP" ? tuva::sFalse : tuva::sOk;
        }
    };
    host().locator->AddAll(tuva::Make<Checker>());
    PublishFile("VESP", u"a", "1");
    PublishFile("HUXCFG", u"b", "2");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")) + Read(Base(u"b")), "2");
}

TEST_F(UpdateRunsTest, UpdatesTheComponentOfANewlyEnabledProfile) {
    Stop();
    ost::cProfileEx scan;
    scan.name = u"Scan";
    scan.entries.emplace_back().name = u"components";
    scan.entries.back().value = u"other";
    host().framework->AddProfile("Product", scan);
    Start();
    PublishFile("OTHER", u"a", "1");  // the console knows the component through that profile
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), "");
    Listen();
    // Enabling the profile starts a run within 25 s, long before the next scheduled one. The
    // profile says other and the publisher OTHER, so case doesn't matter.
    Run("task Scan on"), Run("clock +5s"), Run("clock +20s");
    EXPECT_EQ(Read(Base(u"a")), "1");
    Run("clock +1m");
    EXPECT_EQ(TakeRuns(), 1);
}

TEST_F(UpdateRunsTest, NeverRunsWithoutASchedule) {
    Listen();
    TurnScheduleOff();
    Run("clock +1d");
    EXPECT_EQ(TakeRuns(), 0);
    EXPECT_EQ(Said("updates", "Automatic") + ", " + NextRun(), "no, not scheduled");
    EXPECT_EQ(Said("status", "Alerts"), "UpdateNotAuto");
}

TEST_F(UpdateRunsTest, ShowsWhetherUpdatesAreAutomatic) {
    const auto automatic = [&] { return Said("updates", "Automatic") + ", " + NextRun(); };
    Run("task Updater off");
    EXPECT_EQ(automatic(), "no, not scheduled");
    Run("task Updater on");
    EXPECT_THAT(automatic(), testing::StartsWith("yes, 2 h after a success"));
    ost::cTaskSchedule schedule;
    schedule.mode = ost::ScheduleMode::ByTime;  // this host doesn't run such schedules
    ASSERT_EQ(host().framework->taskManager().SetProfileInfo("Updater", schedule, nullptr, 0), ost::sOk);
    EXPECT_EQ(automatic(), "no, not scheduled");
}

// --- Updates from a server

struct ServerRunsTest : UpdateRunsTest {
    // Offer() has to come before MakeSigner(), because publishing is refused once the certificate
    // belongs to another key.
    ServerRunsTest() {
        Offer(u"DOV21", {.name = u"a"}, content);
        MakeSigner(kPublisherCertificate);
        ServeIndex(0, 0);
        server.On("*", {.body = content});
        Listen();
        // Records the priority of the thread that calls the listener; the comma expression then
        // returns sOk and accepts the files.
        listener->check = [this](auto&) {
            return priority = winapi::GetThreadPriority(winapi::GetCurrentThread()), tuva::sOk;
        };
    }

    // Both periods are in minutes, and 0 leaves the current one in force. The signature covers the
    // exact text, so each changed index is signed anew.
    void ServeIndex(std::uint32_t successPeriod, std::uint32_t failurePeriod) {
        const std::string index =
            WriteIndex({ReadIndex(Read(kIndex)).components, successPeriod, failurePeriod});
        server.On("/index/u1313g.xml", {.body = index});
        server.On("/index/u1313g.xml.sig", {.body = SignatureOf(index, kPublisherCertificate)});
    }
    // Starts the scheduled run. The server stops responding in the middle of the file.
    void BeginSlowRun() {
        // Sends the first 1000 of the 100,000 bytes, then holds the request at offset 1000 until
        // Release() lets the other 99,000 follow.
        server.On("*", {.length = content.size(), .stream = [this](std::uint64_t offset) {
                            if (offset != 0) server.Hold();
                            return content.substr(offset, offset == 0 ? 1000 : content.npos);
                        }});
        machine.clock().Advance(15min);
        server.AwaitHeld();
    }

    const std::string content = std::string(100'000, 'n');
    // Differs from both priorities that the tests expect, so a test can't pass if the check never
    // ran.
    int priority = 100;
    LoopbackServer server{"https://updates.norvane.example"};
};

TEST_F(ServerRunsTest, BlocksRollbacksDuringASlowScheduledRun) {
    BeginSlowRun();
    // The held run can't finish yet, so the commands go to the console directly, and Settle()
    // gives their output after the release.
    EXPECT_FALSE(console().Run("task RollbackUpdate start"));
    console().Run("updates");
    server.Release();
    EXPECT_THAT(Settle(), AllOf(ContainsRegex("Last run: +in progress"), Not(HasSubstr("rollback "))));
    EXPECT_THAT(Traces(), HasSubstr("Dont allow start 2 because competition task 1 running"));
    EXPECT_EQ(priority, winapi::THREAD_PRIORITY_LOWEST);
    EXPECT_EQ(Read(Base(u"a")), content);
    EXPECT_EQ(RollBack(), tuva::sOk);
}

TEST_F(ServerRunsTest, SwitchesToNormalSpeedAfterTwoHours) {
    BeginSlowRun();
    machine.clock().Advance(2h);
    // The timer has to act before the release, otherwise the run could end at the low priority.
    host().timer->AwaitDue();
    server.Release();
    Settle();
    EXPECT_EQ(priority, winapi::THREAD_PRIORITY_NORMAL);
    EXPECT_EQ(TakeRuns(), 1);
    // The 2 h count from the end of the run; counted from its start, the next one would be due
    // now.
    EXPECT_EQ(NextRun(), "in 2 h, if the Internet is available");
}

// The fixture fails if a timer still holds an object of the module.
TEST_F(ServerRunsTest, LeavesNoTimerWhenStoppedDuringARun) {
    BeginSlowRun();
    console().Stop();
    EXPECT_EQ(Task().state, TaskState::Stopped);
}

TEST_F(ServerRunsTest, StoresTheUpdatePeriodsOfTheServer) {
    ServeIndex(300, 45);
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(priority, winapi::THREAD_PRIORITY_NORMAL);  // because the user started the run
    EXPECT_EQ(NextRun(), "in 5 h, if the Internet is available");
    Restart();
    // Neither 1 nor 0 replaces a stored period: 5 h and 45 min stay in force, even after the
    // restart.
    ServeIndex(1, 0);
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Said("updates", "Automatic"), "yes, 5 h after a success and 45 min after a failure");

    // These periods of over 8,000 years must not wrap to short ones. A 32-bit count of
    // milliseconds, for example, would wrap to about 50 days and start runs within the year tested
    // here.
    ServeIndex(0xFFFFFFFF, 0xFFFFFFFF);
    EXPECT_EQ(Update(), tuva::sOk);
    Listen();
    Heard();
    Run("clock +365d");
    EXPECT_EQ(TakeRuns(), 0);
}

TEST_F(UpdateRunsTest, ReportsATlsFailureForAnUntrustedServer) {
    // The certificate comes from a new root that the test doesn't register anywhere.
    // ServerRunsTest wouldn't do here, as it has its own server at this address.
    const LoopbackServer stranger("https://updates.norvane.example",
                                  {vesp::Certificate::MakeRoot().Issue("updates.norvane.example")});
    EXPECT_EQ(Update(), tuva::Result(0xA042000A));
    EXPECT_THAT(Traces(), HasSubstr("Tls error occured"));
}

TEST_F(ServerRunsTest, ReplacesTheBasesAfterRepeatedFailures) {
    // Asks for two failures with the listed code over at least one hour. The restart below comes
    // after this file is written.
    machine.files().Write(PathIn(kDataFolder, u"csprmz.xms"), R"(<Settings><BasesHealthMonitorUpdatableParams>
        <CriticalUpdateErrorCodes><Code>2147483738</Code></CriticalUpdateErrorCodes>
        <UpdateMaxFailCount>2</UpdateMaxFailCount><UpdateMinHoursFailPeriod>1</UpdateMinHoursFailPeriod>
        </BasesHealthMonitorUpdatableParams></Settings>)");
    server.On("*", {.body = "damaged"});
    Restart();
    // Failures at minutes 15 and 35 reach the count of 2 but span just 20 min. The next move leads
    // to minute 75, an hour after the first failure, and meets both conditions.
    Run("clock +15m"), Run("clock +20m");
    EXPECT_EQ(Task().result, Code(tuva::eInvalidSignature));
    EXPECT_THAT(Traces(), Not(HasSubstr("Bases will be deleted")));
    Run("clock +40m");
    console().Run("clock +1m");
    host().serviceControl->AwaitStopRequest();
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Restart);

    Value<std::uint32_t>("BasesHealthMonitor", "BasesState") = 0;
    Restart();
    EXPECT_THAT(Run("tasks"), ContainsRegex("Protection +turned off"));
    Run("upgrade");
    Restart();
    server.On("*", {.body = content});
    // Covers the first scheduled run, 15 min after the start. Its good files turn protection on
    // again.
    Run("clock +20m");
    EXPECT_EQ(Read(Base(u"a")), content);
    EXPECT_THAT(Run("tasks"), Not(HasSubstr("turned off")));
    EXPECT_EQ(Value<std::uint32_t>("BasesHealthMonitor", "BasesState").Get(), 1);
    EXPECT_THAT(Traces(), HasSubstr("SendStatistics"));
}

}  // namespace
}  // namespace host::updater
