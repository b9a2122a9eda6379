#include "bl/partner/hux_ui_control.h"
#include "suite_fixture.h"
#include "winapi/machine/services.h"
#include "winapi/machine/system.h"

namespace bl::partner {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

struct UiNavigatorTest : SuiteFixture {
    tuva::InterfacePtr<vesp::IHuxUiControl> Navigator() { return Get<vesp::IHuxUiControl>(); }
    std::future<result_t> Open(std::uint32_t window) {
        return std::async(std::launch::async,
                          [navigator = Navigator(), window] { return navigator->Navigate(window); });
    }
    // The suite's service starts after `startsAfter`, if at all, but its program doesn't respond.
    void StartWithMuteSuite(std::optional<winapi::Ticks100ns> startsAfter = 0s) {
        StartConnected();
        suite.Stop();
        Settle();
        machine.services().Add({.name = host::partner::kSuiteService, .startsAfter = startsAfter});
    }
    // One of the sleepers is always the connection's loop.
    void Pass(winapi::Ticks100ns time) {
        machine.clock().AwaitSleepers(2);
        machine.clock().Advance(time);
    }
};

TEST_F(UiNavigatorTest, StartsTheSuiteOnlyIfItIsStopped) {
    Start();
    EXPECT_EQ(Navigator()->Navigate(1), tuva::eNotReady);
    Install();
    Settle();
    EXPECT_EQ(Navigator()->Navigate(2), tuva::sOk);
    suite.Change([](auto& setup) { setup.registration = tuva::eAccessDenied; });
    suite.RequestReinit();
    Settle();
    EXPECT_EQ(Navigator()->Navigate(3), tuva::eNotReady);
    EXPECT_THAT(suite.log().windows, ElementsAre(2));
    EXPECT_EQ(machine.Calls("StartServiceW"), 0);
}

TEST_F(UiNavigatorTest, StartsTheSuiteOnceForConcurrentCallers) {
    StartWithMuteSuite();
    auto first = Open(1);
    Pass(500ms);
    auto second = Open(2);
    Pass(10s);
    suite.Start();
    EXPECT_EQ(first.get(), tuva::sOk);
    EXPECT_EQ(second.get(), tuva::sOk);
    EXPECT_THAT(suite.log().windows, ElementsAre(1, 2));
    EXPECT_EQ(machine.Calls("StartServiceW"), 1);
}

TEST_F(UiNavigatorTest, StopsWaitingAfterTheTimeLimit) {
    StartWithMuteSuite();
    for (const auto [flags, limit] : {std::pair{0x200u, 90s}, {0x100, 270s}, {0x2000000, 270s}}) {
        machine.facts()->globalFlags = flags;
        machine.services().Add({.name = host::partner::kSuiteService});
        const auto before = machine.clock().Uptime();
        machine.clock().RunThrough([&] { EXPECT_EQ(Navigator()->Navigate(1), tuva::eNotReady); });
        EXPECT_EQ(machine.clock().Uptime() - before, 500ms + limit);
    }
}

TEST_F(UiNavigatorTest, EndsAllWaitsWhenTheProductStops) {
    StartWithMuteSuite();
    auto first = Open(1), second = Open(2);
    Pass(500ms);
    machine.clock().AwaitSleepers(2);
    machine.services().Add({.name = host::partner::kSuiteService});  // stopped again
    GoToStop();
    EXPECT_EQ(first.get(), tuva::eNotReady);
    EXPECT_EQ(second.get(), tuva::eNotReady);
    EXPECT_EQ(machine.Calls("StartServiceW"), 1);
}

TEST_F(UiNavigatorTest, StopsWaitingForAServiceWhenTheProductStops) {
    StartWithMuteSuite(std::nullopt);
    auto call = Open(1);
    machine.clock().AwaitSleepers(2);
    GoToStop();
    EXPECT_EQ(call.get(), tuva::eNotReady);
}

}  // namespace
}  // namespace bl::partner
