/*
 * These tests cover starting services, creating COM objects and keeping system settings on a
 * simulated machine. Time passes only when a test advances the machine's clock, so a slow start
 * can be seen both pending and finished without real waiting. Settings kept under a root folder
 * are checked by building several machines on it, one after another.
 */
#include "winapi/services.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/services.h"
#include "winapi/machine/system.h"

namespace winapi {
namespace {

using namespace std::chrono_literals;

struct ServicesTest : testing::Test {
    ~ServicesTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    Machine machine;
};

TEST_F(ServicesTest, StartsAServiceAccordingToItsSetup) {
    struct Case {
        const char* name;
        ServiceSetup setup;
        DWORD error;
        DWORD state;
        DWORD stateAfterAMinute;
    };
    // An empty startsAfter means the service does not come up, so the start fails with 1053 and it
    // stays stopped. A service that is already running gives 1056 and is left running.
    const Case cases[] = {
        {"at once", {.name = u"s"}, 0, SERVICE_RUNNING, SERVICE_RUNNING},
        {"slowly", {.name = u"s", .startsAfter = 10s}, 0, SERVICE_START_PENDING, SERVICE_RUNNING},
        {"never", {.name = u"s", .startsAfter = {}}, 1053, SERVICE_STOPPED, SERVICE_STOPPED},
        {"disabled", {.name = u"s", .startType = SERVICE_DISABLED}, 1058, SERVICE_STOPPED, SERVICE_STOPPED},
        {"runs", {.name = u"s", .state = SERVICE_RUNNING}, 1056, SERVICE_RUNNING, SERVICE_RUNNING},
    };
    const SC_HANDLE manager = OpenSCManagerW(nullptr, nullptr, 0);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        // Every case uses the same name, so the new setup takes the place of the one before. It is
        // opened as "S" to show that letter case does not matter.
        machine.services().Add(test.setup);
        const SC_HANDLE service = OpenServiceW(manager, u"S", SERVICE_START | SERVICE_QUERY_STATUS);
        EXPECT_EQ(StartServiceW(service, 0, nullptr) ? 0 : GetLastError(), test.error);
        SERVICE_STATUS status;
        EXPECT_TRUE(QueryServiceStatus(service, &status));
        EXPECT_EQ(status.dwCurrentState, test.state);
        // A minute exceeds the 10 seconds of the slow case, which turns from pending to running;
        // the other states must stay the same.
        machine.clock().Advance(1min);
        EXPECT_EQ(machine.services().StateOf(u"s"), test.stateAfterAMinute);
        EXPECT_FALSE(ControlService(service, SERVICE_CONTROL_STOP, &status));  // the handle lacks the access
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
        CloseServiceHandle(service);
    }
    EXPECT_EQ(OpenServiceW(manager, u"other", SERVICE_ALL_ACCESS), SC_HANDLE{});
    EXPECT_EQ(GetLastError(), 1060);
    CloseServiceHandle(manager);
}

TEST_F(ServicesTest, CreatesObjectsOnlyInAnApartment) {
    INetCfg* configuration = nullptr;
    const auto create = [&](const GUID& iid) {
        return CoCreateInstance(CLSID_CNetCfg, nullptr, CLSCTX_INPROC_SERVER, iid,
                                reinterpret_cast<void**>(&configuration));
    };
    EXPECT_EQ(create(INetCfg::kIid), CO_E_NOTINITIALIZED);
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_OK);
    // The repeated call returns S_FALSE but still counts, so two CoUninitialize calls are needed
    // below. The refused change of mode does not count. That the multithreaded mode is accepted at
    // the end shows the balance is right.
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_FALSE);
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), RPC_E_CHANGED_MODE);
    EXPECT_EQ(create(INetCfgComponent::kIid), E_NOINTERFACE);
    ASSERT_EQ(create(INetCfg::kIid), S_OK);
    configuration->Release();
    CoUninitialize();
    CoUninitialize();
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
    CoUninitialize();
}

TEST(KeptSystemTest, KeepsStartTypesAndAnUpgradeBetweenRuns) {
    // The process id keeps test runs at the same time from sharing the folder.
    const std::filesystem::path root = testing::TempDir() + "vesp-system-" + std::to_string(getpid());
    {
        // The block destroys this machine before the next one opens the same folder.
        Machine first({.root = root});
        first.services().Add({.name = u"tun"});
        first.services().SetStartType(u"TUN", SERVICE_DISABLED);
        first.facts().InstallBuild(22631);
    }
    {
        Machine second({.root = root});
        second.services().Add({.name = u"tun"});
        // Adding the service again must not reset its start type; the stored value wins over the
        // default in the setup.
        EXPECT_EQ(second.services().StartTypeOf(u"tun"), SERVICE_DISABLED);
        // An installed build takes effect only with a reboot, so this machine still reports the
        // old one. After the reboot below, the next machine on the folder starts with the new
        // build.
        EXPECT_EQ(second.facts()->version.dwBuildNumber, 19045);
        second.Reboot();
    }
    EXPECT_EQ(Machine({.root = root}).facts()->version.dwBuildNumber, 22631);
    std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace winapi
