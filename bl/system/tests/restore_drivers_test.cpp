/*
 * Checks that the logic looks for the listed drivers at the first start and requests one service
 * restart if any is missing. The simulated machine has one service and one network component, and
 * Restarts counts the requests. Each Install call plays a complete first start with its own driver
 * list.
 */
#include "bl/system/restore_drivers.h"

#include "bl/core/lifecycle.h"
#include "testing/logic_test.h"
#include "tuva/host/restart_control.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/services.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kRestoreDriversLogic;

namespace {

using namespace product_platform;
using testing::HasSubstr;
using tuva::result_t;

constexpr char16_t kDataKey[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data";

struct Restarts final : tuva::Implements<tuva::IRestartControl> {
    result_t RestartService() override { return ++count, tuva::sOk; }
    result_t RebootOs() override { return tuva::eUnexpected; }
    int count = 0;
};

struct RestoreDriversTest : vesp::LogicTest {
    RestoreDriversTest() {
        Put<tuva::IRestartControl>(restarts);
        Register(kRestoreDriversLogic);
        machine.services().Add({.name = u"tun"});
        machine.services().AddNetworkComponent(u"root\\tun");
    }
    ~RestoreDriversTest() override {
        // The logic must stop first, since handles it still holds would otherwise be reported as
        // leaks.
        Stop();
        EXPECT_THAT(machine.OpenHandles(), testing::Not(testing::Contains(HasSubstr("Service"))));
    }

    // Returns whether the first start requests a restart.
    bool Install(tuva::vector_t<DriverEntry> drivers) {
        // This mark makes the next start count as the first one. It is written before the restart,
        // and the drivers are set before the ready event, which runs the check.
        Store("", "auditMode", true);
        Restart();
        std::ignore = Get<IRestoreDrivers>()->SetDrivers(drivers);
        Fire(&IProductReadyEvent::OnProductReady);
        // Exactly one request gives true, and the counter is reset for the next call.
        return std::exchange(restarts->count, 0) == 1;
    }

    const tuva::InterfacePtr<Restarts> restarts = tuva::Make<Restarts>();
};

TEST_F(RestoreDriversTest, RestartsTheServiceIfDriversAreMissingAtTheFirstStart) {
    // An empty list leaves the mark in place, so the check can still happen at a later start.
    EXPECT_FALSE(Install({}));
    EXPECT_EQ(Stored<bool>("", "auditMode"), true);
    // An empty service or component name skips that half of the check.
    EXPECT_FALSE(Install({{u"tun", u"root\\tun"}, {u"tun", u""}, {u"", u"root\\tun"}}));
    EXPECT_EQ(Stored<bool>("", "auditMode"), false);
    EXPECT_FALSE(machine.registry().Get(kDataKey, u"InsOsVer"));

    EXPECT_TRUE(Install({{u"other", u"root\\other"}, {u"tun", u"root\\tun"}}));
    EXPECT_THAT(Traces(), HasSubstr("Failed to start service other"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to find network component root\\other"));
    // One missing half is enough, even if the service itself starts.
    EXPECT_TRUE(Install({{u"tun", u"root\\other"}}));
    machine.Fail("CoCreateInstance", {.error = 5});
    EXPECT_TRUE(Install({{u"tun", u"root\\tun"}}));
}

TEST_F(RestoreDriversTest, DoesNotRestartIfTheCheckOrTheRepairRequestFails) {
    // If the service manager can't be opened, nothing is known about the drivers, so no restart
    // follows.
    machine.Fail("OpenSCManagerW", {.error = 5});
    EXPECT_FALSE(Install({{u"other", u""}}));
    EXPECT_THAT(Traces(), HasSubstr("Open service manager failed, err: 5"));
    // Without the stored InsOsVer value a restart would achieve nothing, so it isn't requested.
    machine.Fail("RegSetValueExW", {.error = 5, .about = "InsOsVer"});
    EXPECT_FALSE(Install({{u"other", u""}}));
}

}  // namespace
}  // namespace bl::system
