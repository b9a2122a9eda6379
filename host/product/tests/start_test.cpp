#include "bl/core/lifecycle.h"
#include "bl/migration/init_mode.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"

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

TEST_F(StartTest, TheProductKnowsAnInstallationARestartAndARebootApart) {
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

}  // namespace
}  // namespace host
