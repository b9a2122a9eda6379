// Tests how the running product reacts to the system.
#include <future>

#include "bl/notifications/product_states.h"
#include "host/process/installation.h"
#include "host/statistics/statistics_file.h"
#include "host/system/report_file.h"
#include "host/system/system_state.h"
#include "testing/product/product_test.h"
#include "tuva/host/file_factory.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/memory.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using AfterStop = ServiceControl::AfterStop;

struct SystemTest : ProductTest {
    void Reboot() {
        Stop();
        machine.clock().Advance(1min);
        machine.Reboot();
        machine.accounts().LogOn(u"User", 1);
        Start();
    }
    bool IsRaised(std::string_view state) {
        bool set = false;
        tuva::Check(Get<product_platform::IProductStateProvider>()->IsStateSet(state, set));
        return set;
    }

    const std::u16string dataKey = PathIn(PathIn(u"HKLM", kProductKey), u"data");
};

TEST_F(SystemTest, BlocksTasksDuringSleepAndLimitsItsMemory) {
    Start();
    Run("suspend");
    EXPECT_FALSE(host().Get<SystemState>().remoteCalls);
    EXPECT_EQ(Run("task Updater start"), "task: tasks can't be started while the machine sleeps\n");
    Run("wake");
    EXPECT_TRUE(host().Get<SystemState>().remoteCalls);

    EXPECT_EQ(machine.Calls("SetProcessWorkingSetSize"), 0);
    machine.memory().SetWorkingSet(50'000'000);
    Run("clock +1m");
    EXPECT_EQ(machine.Calls("SetProcessWorkingSetSize"), 1);
    EXPECT_THAT(Traces(), HasSubstr("The limit for WS size is 70000000"));
    EXPECT_THAT(Traces(), HasSubstr("ChargePeriodicTrimTimer, trimInterval = 3600000"));
    EXPECT_THAT(Traces(), Not(HasSubstr("RollbackMostUsedActivePages")));
    EXPECT_EQ(Run("task Updater start"), "");
}

TEST_F(SystemTest, DetectsABrokenDriverAfterAWindowsUpgrade) {
    Start();
    EXPECT_EQ(host().serviceControl->afterStop(), AfterStop::Nothing);
    Run("machine driver off");
    Reboot();
    Run("machine windows 22631");
    Restart();
    EXPECT_EQ(host().serviceControl->afterStop(), AfterStop::Nothing);
    EXPECT_FALSE(machine.registry().Get(dataKey, u"InsOsVer"));

    Reboot();
    EXPECT_EQ(host().serviceControl->afterStop(), AfterStop::Restart);
    EXPECT_THAT(
        machine.registry().Get(dataKey, u"InsOsVer"),
        testing::Optional(testing::FieldsAre(winapi::REG_BINARY, std::string("\0\0\0\0\0\0\1\0", 8))));
    Restart();
    EXPECT_EQ(host().serviceControl->afterStop(), AfterStop::Nothing);
}

TEST_F(SystemTest, StartsTheServiceAsTheUserChooses) {
    const auto expect = [&](bool autoRun) {
        EXPECT_THAT(Run("status"),
                    HasSubstr(autoRun ? "Service:  starts with Windows\n" : "Service:  starts on demand\n"));
        EXPECT_EQ(IsRaised("ProductNotAutoRun"), !autoRun);
        EXPECT_EQ(host().Get<SystemState>().offlineControl, autoRun);
    };
    Start();
    expect(true);
    Run("set autoRun false");
    expect(false);
    Restart();
    expect(false);
    Run("set autoRun true");
    expect(true);
}

TEST_F(SystemTest, DetectsAMeteredConnectionImmediately) {
    Start();
    EXPECT_THAT(Traces(), HasSubstr("Connection cost type: 1, paid status = 1"));
    EXPECT_EQ(Run("net cost fixed"), "The connection is paid.\n");
    EXPECT_THAT(Run("status"), HasSubstr("Cost:     paid\n"));
    EXPECT_THAT(Traces(), HasSubstr("Mode CostAwareNetworking has been enabled"));
    EXPECT_THAT(Run("net limit off"), HasSubstr("The limit is off"));
    EXPECT_THAT(Traces(), HasSubstr("Mode CostAwareNetworking has been disabled"));
    EXPECT_EQ(Run("net cost free"), "The connection is free.\n");
}

TEST_F(SystemTest, ReportsASilentAdaptationOnce) {
    machine.registry().SetNumber(dataKey, u"SilentAdaptationDone", 1);
    Start();
    const auto kReport = ElementsAre(
        AllOf(testing::StartsWith("0xb55a44ec {"), HasSubstr("\"eventId\":2410"), HasSubstr("\"kind\":3")));
    EXPECT_THAT(host().Get<ReportFile>().Lines(), kReport);
    Restart();
    EXPECT_THAT(host().Get<ReportFile>().Lines(), kReport);

    // The product flushes the reports at the stop only in a diagnostic mode. Here, the trace of a failed
    // flush proves that it does.
    host().systemInfo->SetDiagnosticMode(1);
    machine.Fail("CreateFileW", {.error = 5, .about = "event_reports"});
    Stop();
    EXPECT_THAT(Traces(), HasSubstr("->Flush()"));

    EXPECT_EQ(host().Get<ReportFile>().Clear(), tuva::sOk);
    EXPECT_THAT(host().Get<ReportFile>().Lines(), ElementsAre());
}

TEST_F(SystemTest, ReportsAHangOnceAtTheNextStart) {
    Start();
    Run("agreements accept Zeph");
    Stop();
    machine.registry().SetNumber(dataKey, u"IsNeedToSendHungDetectorStat", 1);
    Start();
    Restart();
    EXPECT_THAT(host().Get<StatisticsFile>().Lines(), Contains(HasSubstr("ProcessHang")).Times(1));
}

TEST_F(SystemTest, OpensFilesForTheProduct) {
    using tuva::IFileFactory;
    const auto files = tuva::Get<IFileFactory>(*host().locator, IFileFactory::kKey);
    const auto open = [&](std::uint32_t access, std::uint32_t disposition,
                          tuva::InterfacePtr<tuva::IIO>& file) {
        return files->OpenFile(u"C:\\file", access, winapi::FILE_SHARE_READ, disposition, 0x80, file);
    };
    tuva::InterfacePtr<tuva::IIO> file, second;
    EXPECT_EQ(open(IFileFactory::kRead, winapi::OPEN_EXISTING, file), tuva::eFileNotFound);
    ASSERT_EQ(open(IFileFactory::kWrite, winapi::CREATE_ALWAYS, file), tuva::sOk);
    EXPECT_EQ(tuva::WriteAll(*file, "text"), tuva::sOk);
    EXPECT_TRUE(Failed(open(IFileFactory::kWrite, winapi::OPEN_ALWAYS, second)));
    ASSERT_EQ(open(IFileFactory::kRead, winapi::OPEN_ALWAYS, file), tuva::sOk);
    EXPECT_TRUE(Failed(tuva::WriteAll(*file, "other")));
    EXPECT_EQ(machine.files().Read(u"C:\\file"), "text");
}

// --- Intended crashes ---------------------------------------------------------------------------------

struct CrashTest : SystemTest {
    CrashTest() {
        machine.processes().OnException(
            [this](const winapi::RaisedException& raised) { marks = raised.arguments; });
        machine.processes().OnServiceEnd([this](winapi::DWORD code) { ended.set_value(code); });
    }
    // Advances the clock directly, because a process that has ended never settles.
    void ExpectCrashAfter(winapi::Ticks100ns time, std::uintptr_t mark) {
        machine.clock().Advance(time);
        auto exitCode = ended.get_future();
        ASSERT_EQ(exitCode.wait_for(30s), std::future_status::ready);
        EXPECT_EQ(exitCode.get(), 0xC0000005);
        EXPECT_THAT(marks, ElementsAre(mark));
    }

    std::vector<std::uintptr_t> marks;
    std::promise<winapi::DWORD> ended;
};

TEST_F(CrashTest, CrashesAtRandomAndMarksTheDumpAsManual) {
    static std::uint32_t manual;
    manual = 0;
    machine.modules().Add(u"dumpwriter.dll", {{"MarkSubsequentThreadDumpsAsManual",
                                               +[](std::uint32_t value) { manual = value; }}});
    machine.modules().SetLoaded(u"dumpwriter.dll");
    machine.registry().SetNumber(dataKey, u"CrashOnceProbability", 1);
    InstallVariable(u"CrashOnceMarkDumpsAsManual", u"1");
    Start();
    ExpectCrashAfter(10min, 0x84A7B94A);
    EXPECT_EQ(manual, 1);
}

TEST_F(CrashTest, CrashesWhenMemoryIsDamaged) {
    Start();
    Run("clock +10m");
    machine.memory().Damage(31, 4095);
    ExpectCrashAfter(15min, 0x84A7B94B);
}

}  // namespace
}  // namespace host
