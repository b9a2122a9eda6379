// Tests support sessions and traces with the running product.
#include "host/support/performance_monitor.h"
#include "testing/product/product_test.h"
#include "tuva/host/trace_control.h"
#include "tuva/windows/directory.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using testing::Not;
using testing::UnorderedElementsAre;

const tuva::string16_t kLogs = u"C:\\ProgramData\\NorvaneLab\\Logs";
constexpr char kWarning[] = "Balloon 0x30964 \"TracesWarning\" pops up.\n";

struct SupportTest : ProductTest {
    // Returns full paths, which the tests compare with kLogs plus a file name.
    std::vector<tuva::string16_t> Logs() {
        std::vector<tuva::string16_t> files;
        tuva::Check(tuva::filesystem::CollectFiles(nullptr, kLogs, files));
        return files;
    }
};

TEST_F(SupportTest, ContinuesASessionAfterARebootAndDeletesItsLogs) {
    Start();
    EXPECT_THAT(Run("support start"), HasSubstr("the troubleshooter isn't running"));
    EXPECT_EQ(Run("support"), "The troubleshooter is running.\n");
    EXPECT_EQ(machine.processes().Launches().back().session, 1u);
    EXPECT_EQ(Run("support"), "support: the troubleshooter is already running\n");
    // This file is older than the session, and notes.txt below is written during it but isn't a
    // log. Both must still exist at the end, so ending a session may delete only the session's own
    // logs.
    machine.files().Write(kLogs + u"\\older.log", "");
    Run("clock +10s");
    EXPECT_EQ(Run("support start"), "The session has started. Traces are on.\n");
    auto logs = Logs();
    std::erase(logs, kLogs + u"\\older.log");
    ASSERT_EQ(logs.size(), 1u);
    EXPECT_THAT(machine.files().Read(logs[0]), HasSubstr("New troubleshooter state is SessionInProgress"));
    machine.files().Write(kLogs + u"\\notes.txt", "");

    // The service stops with the session still in progress. After the reboot, Start alone has to
    // launch the troubleshooter again, with no console command.
    Stop();
    machine.Reboot();
    machine.accounts().LogOn(u"User", 1);
    EXPECT_THAT(Start(), HasSubstr(kWarning));
    EXPECT_EQ(machine.processes().Launches().back().commandLine,
              u"\"C:\\Program Files\\Product\\troubleshoot.exe\" --record-screen-enabled true --product-type "
              u"\"vesp\" --use-gdi false --run-syx false --loc \"en-US\"");
    EXPECT_THAT(Run("status"), HasSubstr("session in progress"));
    EXPECT_EQ(Run("traces"), "Traces are on.\n");
    // These are older.log, notes.txt, the log from before the reboot, and the one that Resume
    // created after it.
    EXPECT_EQ(Logs().size(), 4u);

    EXPECT_THAT(Run("support close"), HasSubstr("The troubleshooter is closed.\n"));
    EXPECT_EQ(Run("traces"), "Traces are off.\n");
    EXPECT_THAT(Run("status"), HasSubstr("troubleshooter not running"));
    EXPECT_THAT(Logs(), UnorderedElementsAre(kLogs + u"\\older.log", kLogs + u"\\notes.txt"));
}

// Ends one session by hand and lets a second one run out. The second must also survive an upgrade
// and a restart before its limit is reached.
TEST_F(SupportTest, EndsASessionAtItsTimeLimit) {
    Start();
    Run("support");
    Run("support start");
    EXPECT_EQ(Run("support stop"), "The session has ended.\n");
    EXPECT_EQ(Run("support stop"), "support: no session is in progress\n");
    Run("support start");
    Run("upgrade");
    Restart();
    EXPECT_THAT(Run("status"), HasSubstr("session in progress"));
    EXPECT_EQ(Run("traces"), "Traces are on.\n");
    // Thirteen hours exceed the limit of twelve. The timeout event wakes the troubleshooter, which
    // asks the product to stop the session and then exits, so the status shows it as not running.
    EXPECT_THAT(Run("clock +13h"), HasSubstr("The support session has reached its time limit"));
    EXPECT_THAT(Run("status"), HasSubstr("troubleshooter not running"));
    EXPECT_EQ(Run("traces"), "Traces are off.\n");
}

TEST_F(SupportTest, RemindsTheUserWhileTracesAreOn) {
    Start();
    EXPECT_EQ(Run("traces on"), "Traces are on.\n");
    EXPECT_THAT(Run("clock +4h"), HasSubstr(kWarning));
    // Closing the UI takes the balloon with it, so a new UI has to show the warning again while
    // traces are on.
    Run("ui off");
    EXPECT_THAT(Run("ui on"), HasSubstr(kWarning));
    EXPECT_EQ(Run("traces off"), "Traces are off.\nBalloon \"TracesWarning\" is taken down.\n");
    // Turning traces off by hand keeps the log. Its content is compared again four hours later to
    // prove that nothing more was written to it.
    const std::string log = machine.files().Read(Logs().at(0));
    EXPECT_THAT(Run("clock +4h"), Not(HasSubstr(kWarning)));
    EXPECT_EQ(machine.files().Read(Logs().at(0)), log);

    // The trace channel is off by now, so the reminder below can come only from the performance
    // traces.
    host().Get<PerformanceMonitor>().Set({1});
    Settle();
    EXPECT_THAT(Run("clock +4h"), HasSubstr(kWarning));
    EXPECT_THAT(Traces(), HasSubstr("Performance traces turned on"))
        << "the host still writes its own trace file";
}

TEST_F(SupportTest, KeepsAChannelOffWhenTurningItOnFails) {
    std::uint32_t level = 0;
    bool enabled = false;
    {
        // This host's own trace level acts as the level of channel 1 without being stored. Channel
        // 5 is past the last one. The level of channel 2 is stored, so the next host must find it.
        Host traced(Module::LoadBesideProgram(), packages, world, {.traceLevel = 300});
        const auto control = tuva::Get<tuva::ITraceControl>(*traced.locator);
        EXPECT_EQ(control->GetChannelState(1, level, enabled), tuva::sOk);
        EXPECT_EQ(level, 300u);
        EXPECT_EQ(control->EnableChannel(5, 700), tuva::eInvalidArgument);
        EXPECT_EQ(control->EnableChannel(2, 900), tuva::sOk);
    }
    const auto control = Get<tuva::ITraceControl>();
    EXPECT_EQ(control->GetChannelState(2, level, enabled), tuva::sOk);
    EXPECT_EQ(level, 900u);
    // CreateLog opens the new file but writes nothing to it, so the failure strikes while the
    // level is being stored. Switch must then leave the channel off and remove the log that it has
    // just created.
    machine.Fail("WriteFile", {.error = 112});
    EXPECT_TRUE(Failed(control->EnableChannel(1, 700)));
    EXPECT_EQ(control->GetChannelState(1, level, enabled), tuva::sOk);
    EXPECT_FALSE(enabled);
    EXPECT_TRUE(Logs().empty());
}

}  // namespace
}  // namespace host
