/*
 * Checks how the auto-start setting reaches the service control: at the delayed start, when the
 * setting changes, and at the stop. Service records every requested mode, including those it
 * refuses, and its answer decides whether an attempt succeeds. A refused change is retried on a
 * schedule, which the tests follow by moving the simulated time.
 */
#include "bl/core/lifecycle.h"
#include "bl/notifications/product_states.h"
#include "testing/fake_product_sync_data.h"
#include "testing/schedule_test.h"
#include "tuva/host/service_control.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kStartupMode;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using tuva::result_t;

constexpr std::uint32_t kRetry = 0x84A7B93E;

struct Service final : tuva::Implements<tuva::IServiceControl, IProductStateWriter> {
    result_t SetAutoStartMode(bool automatic) override {
        modes.push_back(automatic);
        return answer;
    }
    result_t GetRunMode(std::uint32_t&) override { return tuva::eUnexpected; }
    result_t ReportStopPending() override { return tuva::eUnexpected; }
    result_t StopService() override { return tuva::eUnexpected; }

    result_t Begin() override { return tuva::sOk; }
    void End() override {}
    result_t Set(std::string_view, std::uint16_t) override { return tuva::sOk; }
    result_t Clear(std::string_view) override { return tuva::sOk; }
    bool IsSet(std::string_view) override { return false; }

    std::vector<bool> modes;
    result_t answer = tuva::sOk;
};

struct StartupModeTest : vesp::ScheduleTest {
    StartupModeTest() {
        Put<IProductSyncData>(data);
        Put<IProductStateWriter>(service);
        Put<tuva::IServiceControl>(service);
        Register(kStartupMode);
    }

    // The event carries the settings from before and after, which lets the logic see whether
    // autoStart really changed.
    void SetAutoStart(bool on) {
        const ost::cBLSettings before = data->state.settings;
        data->state.settings.autoStart = on;
        Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, before, data->state.settings);
    }
    // Returns the modes that were set since the last call.
    std::vector<bool> Modes() {
        // Lets pending work finish first, otherwise a change still on its way would show up in the
        // next call.
        Settle();
        return std::exchange(service->modes, {});
    }

    const tuva::InterfacePtr<vesp::FakeProductSyncData> data = tuva::Make<vesp::FakeProductSyncData>();
    const tuva::InterfacePtr<Service> service = tuva::Make<Service>();
};

TEST_F(StartupModeTest, RetriesAFailedChangeEveryMinute) {
    service->answer = tuva::eAccessDenied;
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_THAT(Modes(), ElementsAre(true));
    // The value equals the mode requested at the start, so there is no new call, and no retry is
    // pending despite the refusal.
    SetAutoStart(true);
    EXPECT_THAT(Modes(), ElementsAre());
    EXPECT_FALSE(DueIn(kRetry));

    SetAutoStart(false);
    EXPECT_THAT(Modes(), ElementsAre(false));
    EXPECT_EQ(DueIn(kRetry), 60s);
    // This retry is still refused and the next one succeeds, which gives two attempts with false
    // and ends the schedule.
    Advance(1min);
    service->answer = tuva::sOk;
    Advance(1min);
    EXPECT_THAT(Modes(), ElementsAre(false, false));
    EXPECT_FALSE(DueIn(kRetry));

    // Nothing is pending any more, so the stop must not set the mode again.
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_THAT(Modes(), ElementsAre());
}

TEST_F(StartupModeTest, AppliesPendingChangesAtTheStop) {
    // The mode has not been applied yet at this point, so the stop has to do it.
    Fire(&IGoingToStopEvent::OnGoingToStop);  // before the delayed start
    EXPECT_THAT(Modes(), ElementsAre(true));

    Restart();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Modes();
    service->answer = tuva::eAccessDenied;
    SetAutoStart(false);
    // Discards the refused first attempt, so that the check below sees only the one made at the
    // stop.
    Modes();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_THAT(Modes(), ElementsAre(false));
    // Although the last attempt is refused too, no retry may outlive the stop.
    EXPECT_FALSE(DueIn(kRetry));
}

}  // namespace
}  // namespace bl::system
