// Tests readiness, automatic connections, feedback, and windows with the whole product.
#include "bl/partner/vesp_facade.h"
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using testing::AllOf;
using testing::Not;

using VpnReadinessTest = ProductTest;

// Each round disconnects first, so the balloon that follows can only come from a new automatic
// connection.
TEST_F(VpnReadinessTest, ConnectsAutomaticallyAtTheStartAndAfterSleep) {
    constexpr char kConnected[] = "Balloon 0x400ce \"VpnConnection\" (connected to us_New_York) pops up.\n";
    Start();
    EXPECT_THAT(Run("status"), HasSubstr("VPN:      Readiness: Ready\n"));
    Run("net off");
    EXPECT_THAT(Run("status"), HasSubstr("Readiness: NetworkError\n"));
    Run("net on");
    EXPECT_EQ(RunLong("connect us"), "The VPN is on: Connected to us.\n");
    EXPECT_EQ(Run("location"), "The chosen location is the optimal location.\n");
    EXPECT_EQ(Run("location us_New_York"), "The chosen location is us_New_York.\n");
    // These must be in place before the restart, since the automatic connection is decided when
    // the product starts again.
    for (const char* line :
         {"set appLaunchConnection.enabled true", "agreements accept Zeph", "agreements accept Marketing"})
        Run(line);

    Restart();
    EXPECT_THAT(Run("clock +1s"), HasSubstr(kConnected));
    // The clock moves only after the wake, so the balloon expected next belongs to the time after
    // sleep.
    for (const char* line : {"disconnect", "suspend", "wake"}) Run(line);
    EXPECT_THAT(Run("clock +1s"), HasSubstr(kConnected));

    // Standby gets its own check of the status: the VPN must stay off until standby ends, and only
    // then connect by itself.
    for (const char* line : {"disconnect", "standby on"}) Run(line);
    EXPECT_THAT(Run("status"), HasSubstr("VPN:      Disconnected\n"));
    Run("standby off");
    EXPECT_THAT(Run("clock +1s"), HasSubstr(kConnected));

    Run("clock +25h");
    EXPECT_THAT(Run("statistics"), AllOf(HasSubstr("VPNConnection"), HasSubstr("LocationCategories"),
                                         HasSubstr("us_New_York"), HasSubstr("ProductStartup")));
}

TEST_F(VpnReadinessTest, StopsReconnectingWhileTheProviderIsDisabled) {
    Start();
    RunLong("connect");
    // The problem is set before the drop, so the attempt to reconnect already meets it and ends in
    // Disconnected instead of a new tunnel.
    for (const char* line : {"vpn knownProblem 4", "vpn drop", "events"}) Run(line);
    EXPECT_THAT(Run("clock +2s"), AllOf(HasSubstr("VPN: Known problem: VpnProviderDisabled.\n"),
                                        HasSubstr("VPN: Disconnected (UnsupportedNetworkError).\n")));
    Run("clock +10s");
    EXPECT_THAT(Run("status"), HasSubstr("Readiness: InfraError, known problem: VpnProviderDisabled\n"));
    // Clearing the problem isn't noticed at once by this test's measure: it allows an hour before
    // it expects Ready.
    Run("vpn knownProblem null");
    Run("clock +1h");
    EXPECT_THAT(Run("status"), HasSubstr("Readiness: Ready\n"));

    // Running timers must not block the stop.
    RunLong("connect");
    // The story ends in the middle of the same failure as above, so the fixture has to stop the
    // product with that work pending.
    for (const char* line : {"vpn knownProblem 4", "vpn drop", "clock +2s"}) Run(line);
}

// The location has two parts, the exit us_New_York and the entry nl, and each is kept or dropped
// on its own.
TEST_F(VpnReadinessTest, ForgetsALocationThatTheNewProviderLacks) {
    Start();
    EXPECT_EQ(Run("location us_New_York via nl"), "The chosen location is us_New_York.\n");
    // Only Amsterdam remains, so the exit us_New_York is lost and falls back to optimal, while the
    // entry nl is still offered and survives.
    Run("vpn servers [{'region':'NL','city':'Amsterdam','profiles':['DefaultProfile','MultihopProxy']}]");
    Run("provider Pango");
    EXPECT_EQ(Run("location"), "The chosen location is the optimal location via nl.\n");
    // Makes the file that should hold the new location fail to open, so the command has to report
    // that instead of confirming the change.
    machine.Fail("CreateFileW", {.error = 5});
    EXPECT_THAT(Run("location nl"), HasSubstr("location: this change can't be saved"));
    // Choosing optimal without "via" also clears the entry, so "via nl" is gone from the answer.
    EXPECT_EQ(Run("location optimal"), "The chosen location is the optimal location.\n");
}

TEST_F(VpnReadinessTest, AsksForFeedbackAfterUseAndAgainAfterThirtyDays) {
    constexpr char kNone[] = "Feedback: no trigger is active.\n";
    constexpr char kActive[] = "Feedback: \"LocationAddedToFavorites\" is active.\n";
    Start();
    // The value is a regular expression: en-.* matches locales such as en-US.
    Run("flag vesp.bl.VpnFeedbackEnabledLocaleRegexList en-.*");
    // One hit isn't enough; the second one activates the trigger.
    EXPECT_EQ(Run("feedback hit 2"), kNone);
    EXPECT_EQ(Run("feedback hit 2"), kActive);
    // The same two hits that activated the trigger before have no effect after the cancel, because
    // the pause has begun.
    for (const char* line : {"feedback cancel 2", "feedback hit 2", "feedback hit 2"})
        EXPECT_EQ(Run(line), kNone);
    // A day more than the pause of thirty days. The trigger is active again without a further hit.
    Run("clock +31d");
    EXPECT_EQ(Run("feedback"), kActive);
    // A wrong argument is rejected and must leave the trigger to the valid command after it.
    EXPECT_EQ(Run("feedback done x"), "feedback: expected 0, 1, or 2\n");
    EXPECT_EQ(Run("feedback done 2"), kNone);
}

TEST_F(VpnReadinessTest, OpensWindowsForTheConsoleAndThePartner) {
    // The partner is installed before the start, so the suite can call into the product once it
    // runs.
    partner::Install(world, vx_product::id::Hux);
    Start();
    // Runs as a call from the suite, and its result is that of Navigate. Destination 1 is the
    // settings window, as the next output shows.
    const auto openSettings = [](vesp::IVespFacade& product) {
        tuva::InterfacePtr<vesp::IVespUiControl> ui;
        tuva::Check(product.GetUiControl(ui.Put()));
        return ui->Navigate(1);
    };
    EXPECT_EQ(world.Get<partner::Suite>().CallProduct(openSettings), tuva::sOk);
    EXPECT_EQ(Settle(), "The settings window opens.\n");
    EXPECT_EQ(Run("open main"), "The main window opens.\n");

    // Without the user interface the request to open settings is kept, not dropped: the window
    // opens within a second after "ui on".
    Run("ui off");
    EXPECT_THAT(Run("open settings"), Not(HasSubstr("opens")));
    Run("ui on");
    EXPECT_THAT(Run("clock +1s"), HasSubstr("The settings window opens.\n"));

    // Waiting requests must not block the stop.
    for (const char* line : {"ui off", "open main", "open settings"}) Run(line);
}

}  // namespace
}  // namespace host
