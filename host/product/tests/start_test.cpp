#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "testing/product/product_test.h"
#include "tuva/windows/os_info.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using namespace product_platform;

struct StartTest : ProductTest {
    StartupType Kind() {
        StartupType kind;
        Get<IBl>()->GetStartKind(kind);
        return kind;
    }
    bool WasInitMode() {
        bool was = false;
        EXPECT_EQ(Get<IInitModeInfo>()->WasInitModeAtStart(was), tuva::sOk);
        EXPECT_FALSE(Get<IInitMode>()->IsInitMode());
        return was;
    }
};

TEST_F(StartTest, DistinguishesInstallationRestartAndReboot) {
    Start();
    EXPECT_EQ(Kind(), StartupType::FirstStartAfterInstall);
    EXPECT_FALSE(Get<IBl>()->IsStartAfterReboot());
    EXPECT_TRUE(WasInitMode());

    Run("restart");
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Restart);
    Restart();
    EXPECT_EQ(Kind(), StartupType::NotFirstStartInSession);
    EXPECT_FALSE(WasInitMode());

    Run("clock +1m");
    Run("reboot");
    Run("restart");
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Reboot);
    Stop();
    machine.Reboot();
    machine.accounts().LogOn(u"User", 1);
    Start();
    EXPECT_EQ(Kind(), StartupType::FirstStartAfterReboot);
}

TEST_F(StartTest, DetectsANewWindowsVersionAfterARestart) {
    const auto build = [] {
        tuva::sys_info::OsInfo os;
        EXPECT_EQ(tuva::sys_info::GetOsInfo(os), tuva::sOk);
        return os.build;
    };
    Start();
    const auto before = build();
    machine.facts().SetVersion(10, 0, before + 1);
    EXPECT_EQ(build(), before);
    Restart();
    EXPECT_EQ(build(), before + 1);
}

TEST_F(StartTest, KeepsAReferencedLogicUsableAfterTheStop) {
    Start();
    auto bl = Get<IBl>();
    EXPECT_THROW(host().Stop(), std::exception);  // objects of the module remain
    EXPECT_FALSE(bl->IsInitMode());
}

}  // namespace
}  // namespace host
