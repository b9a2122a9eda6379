/*
 * Checks the console's basic behavior from start to stop by comparing the text that commands
 * print. The cases cover a clean stop, a stop with an object still held, settings that survive a
 * restart, and the one-line error messages.
 */
#include "bl/core/lifecycle.h"
#include "product_test.h"

namespace host {
namespace {

using testing::ContainsRegex;

using HostTest = ProductTest;

TEST_F(HostTest, StartsOnAFreshMachineAndLeavesNothing) {
    EXPECT_EQ(Start(), "");
    const std::string status = Run("status");
    EXPECT_THAT(status, HasSubstr("Norvane VPN 21.26.1.404"));
    // Two digits without a leading zero: at least 10 logics have to be loaded.
    EXPECT_THAT(status, ContainsRegex("Logics: +[1-9][0-9]"));
    EXPECT_EQ(Run("stop"), "The product has stopped, and nothing of it is left.\n");
    EXPECT_EQ(Run("status"), "status: the product has stopped\n");
}

TEST_F(HostTest, SaysWhenAnObjectOfTheModuleIsLeft) {
    Start();
    // `held` lives until the end of the test, so the stop finds a reference that hasn't been
    // released.
    const auto held = Get<product_platform::IBlCoreService>();
    EXPECT_EQ(Run("stop"), "stop: objects of the module are left after the stop\n");
}

TEST_F(HostTest, TheNextRunFindsWhatWasStored) {
    Start();
    Run("locale de");
    Run("task Updater off");
    Restart();
    EXPECT_THAT(Run("locale"), HasSubstr("speaks de"));
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +is switched off"));
}

TEST_F(HostTest, SaysInOneLineWhatWentWrong) {
    Start();
    EXPECT_EQ(Run("dance"), "There is no command \"dance\". Try \"help\".\n");
    EXPECT_EQ(Run("clock soon"), "clock: say how far, such as +2h, +30m or +1d\n");
    EXPECT_EQ(Run("events loud"), "events: say on or off\n");
    EXPECT_EQ(Run("  "), "");
}

}  // namespace
}  // namespace host
