#include "tuva/windows/services.h"

#include "testing/machine_fixture.h"
#include "winapi/base.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/services.h"

namespace tuva::windows {
namespace {

using namespace std::chrono_literals;
using namespace winapi;

struct ServicesTest : MachineFixture {
    std::string LastLine() const { return tracer->lines().empty() ? "" : tracer->lines().back(); }
};

TEST_F(ServicesTest, SummarizesTheState) {
    EXPECT_EQ(GetServiceState(tracer.get(), u"none"), ServiceState::NotInstalled);
    const ServiceState expected[] = {
        ServiceState::Stopped, ServiceState::StartPending, ServiceState::StopPending, ServiceState::Running,
        ServiceState::Stopped, ServiceState::Stopped,      ServiceState::Stopped,     ServiceState::Stopped};
    for (DWORD state = 1; state <= 8; ++state) {
        machine.services().Add({.name = u"svc", .state = state});
        EXPECT_EQ(GetServiceState(tracer.get(), u"svc"), expected[state - 1]) << state;
        EXPECT_EQ(IsServiceNotRunning(tracer.get(), u"svc"), state != 2 && state != 4) << state;
    }
    EXPECT_EQ(LastLine(), "Service [svc] state: UNKNOWN");
    machine.Fail("OpenSCManagerW", {.error = 5});
    EXPECT_EQ(GetServiceState(tracer.get(), u"svc"), ServiceState::Unknown);
    EXPECT_EQ(LastLine(), "OpenSCManager failed, err = 5");
    machine.Fail("QueryServiceStatus", {.error = 5});
    EXPECT_EQ(GetServiceState(tracer.get(), u"svc"), ServiceState::Stopped);
}

TEST_F(ServicesTest, StartsServicesAndWaits) {
    struct Case {
        const char* name;
        ServiceSetup setup;
        DWORD startError;
        bool result;
        Ticks100ns waits;
        DWORD state;
    };
    const Case cases[] = {
        {"runs", {.state = SERVICE_RUNNING}, 0, true, 0s, SERVICE_RUNNING},
        {"stopped", {.startsAfter = 1min}, 0, true, 500ms, SERVICE_START_PENDING},
        {"no answer at first", {}, ERROR_SERVICE_REQUEST_TIMEOUT, true, 1s, SERVICE_RUNNING},
        {"never an answer", {.startsAfter = {}}, 0, false, 2min, SERVICE_STOPPED},
        {"refused", {}, ERROR_ACCESS_DENIED, false, 0s, SERVICE_STOPPED},
        {"paused", {.state = SERVICE_PAUSED}, 0, true, 500ms, SERVICE_RUNNING},
        {"never finishes starting", {.state = SERVICE_START_PENDING}, 0, false, 2min, SERVICE_START_PENDING},
        {"no known state", {.state = 9}, 0, false, 0s, 9},
    };
    const string16_t arguments[] = {u"-a", u"b c"};
    for (Case test : cases) {
        SCOPED_TRACE(test.name);
        test.setup.name = u"svc";
        machine.services().Add(test.setup);
        if (test.startError) machine.Fail("StartServiceW", {.error = test.startError});
        const auto before = machine.clock().Uptime();
        EXPECT_EQ(StartService(tracer.get(), u"svc", arguments), test.result);
        if (test.waits == 500ms && test.setup.state == SERVICE_STOPPED) {
            EXPECT_EQ(machine.services().ArgumentsOf(u"svc"), (std::vector<std::u16string>{u"-a", u"b c"}));
        }
        EXPECT_EQ(machine.clock().Uptime() - before, test.waits);
        EXPECT_EQ(machine.services().StateOf(u"svc"), test.state);
    }
}

TEST_F(ServicesTest, RecognizesProtectedServices) {
    machine.services().Add({.name = u"plain"});
    machine.services().Add({.name = u"protected", .launchProtected = 0x1f});
    EXPECT_FALSE(IsServiceProtected(tracer.get(), u"plain"));
    EXPECT_TRUE(IsServiceProtected(tracer.get(), u"protected"));
    EXPECT_EQ(LastLine(), "Service mode, launchProtected = 1f");
    EXPECT_FALSE(IsServiceProtected(tracer.get(), u"none"));
}

TEST_F(ServicesTest, TestsWhetherAServiceCanStart) {
    struct Case {
        ServiceSetup setup;
        bool result;
        DWORD state;
        std::string trace;
    };
    const Case cases[] = {
        {{.state = SERVICE_RUNNING},
         true,
         SERVICE_RUNNING,
         "Service d is already running or starting, state: 4"},
        {{.state = SERVICE_STOP_PENDING}, false, SERVICE_STOP_PENDING, "Service d is not stopped, state: 3"},
        {{.startType = SERVICE_DISABLED}, false, SERVICE_STOPPED, "Service d is disabled"},
        {{.startType = SERVICE_DEMAND_START}, true, SERVICE_STOPPED, "Service d demands manual start"},
        {{.startType = SERVICE_AUTO_START}, true, SERVICE_RUNNING, ""},
        {{.startType = SERVICE_AUTO_START, .startsAfter = {}},
         false,
         SERVICE_STOPPED,
         "Start service  d failed, err: 0x0000041d (The service did not answer in time)"},
    };
    const ServiceHandle manager(OpenSCManagerW(nullptr, nullptr, SC_MANAGER_ALL_ACCESS));
    for (Case test : cases) {
        SCOPED_TRACE(test.trace);
        const auto recorder = Make<testing::RecordingTracer>();
        InstallModuleTracer(recorder);
        test.setup.name = u"d";
        machine.services().Add(test.setup);
        EXPECT_EQ(StartServiceIfStopped(manager.get(), u"d"), test.result);
        EXPECT_EQ(machine.services().StateOf(u"d"), test.state);
        EXPECT_EQ(recorder->lines(),
                  test.trace.empty() ? std::vector<std::string>() : std::vector{test.trace});
    }
    machine.services().Add({.name = u"d"});
    machine.Fail("ControlService", {.error = 5});
    EXPECT_TRUE(StartServiceIfStopped(manager.get(), u"d"));
}

TEST_F(ServicesTest, FindsNetworkComponents) {
    machine.services().AddNetworkComponent(u"root\\adapter");
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    INetCfg* configuration = nullptr;
    ASSERT_EQ(CoCreateInstance(CLSID_CNetCfg, nullptr, CLSCTX_INPROC_SERVER, INetCfg::kIid,
                               reinterpret_cast<void**>(&configuration)),
              S_OK);
    configuration->Initialize(nullptr);
    EXPECT_TRUE(FindNetworkComponent(configuration, u"root\\adapter"));
    EXPECT_FALSE(FindNetworkComponent(configuration, u"root\\other"));
    EXPECT_EQ(LastLine(), "Failed to find network component \"root\\other\", err: 0x00000001 (False)");
    configuration->Uninitialize();
    configuration->Release();
    CoUninitialize();
}

}  // namespace
}  // namespace tuva::windows
