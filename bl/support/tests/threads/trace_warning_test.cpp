/*
 * Checks when the trace warning appears, repeats and disappears, with fakes for the balloon queue,
 * performance settings, report writer, trace channels and user interfaces. Each test prepares the
 * fakes, then fires OnStartup, which creates the logic. After that, Switch and Measure change the
 * state and announce it, and Advance moves the clock to the scheduled warning. Results are read
 * from the lists of balloons and reports and from DueIn, which shows whether a warning is
 * scheduled.
 */
#include "bl/support/trace_warning.h"

#include "bl/core/lifecycle.h"
#include "bl/notifications/balloons.h"
#include "fakes.h"
#include "testing/schedule_test.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/trace_events.h"

namespace bl::support {

extern const product_platform::LogicRegistryRecord kTraceWarningNotification;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using tuva::result_t;
using tuva::sOk;

// Has to equal kWarningSchedule of the logic, which is out of reach in an anonymous namespace.
constexpr std::uint32_t kSchedule = 0xE4F8E514;
const UiSessionInfo kUi{.guiId = MakeUiSessionId(1, 8)};

// One object stands in for three interfaces. Push fails because the logic is expected to use
// PushBalloon. Removal by tag really erases, so a replaced balloon still counts as one.
struct Surroundings final : tuva::Implements<IBalloonQueue, tuva::IPerfmonLogic, tuva::IEventReportWriter> {
    result_t Push(std::uint32_t, const tuva::any_struct_t&, std::uint32_t, const ToastInfo&) override {
        return tuva::eUnexpected;
    }
    result_t PushBalloon(const Balloon& balloon, tuva::IObject*) override {
        return balloons.push_back(balloon), sOk;
    }
    result_t RemoveByToastTag(std::string_view tag) override {
        std::erase_if(balloons, [&](const Balloon& balloon) { return balloon.toast.tag == tag; });
        return sOk;
    }
    result_t GetSettings(tuva::PerfmonSettings& settings) override { return settings[0] = measures, sOk; }
    // Copies the report, as the pointer refers to a local variable of the logic.
    result_t WriteReport(tuva::anydescrptr_t report) override {
        return reports.push_back(*static_cast<const tuva::NotificationReport*>(report.object)), sOk;
    }

    std::vector<Balloon> balloons;
    std::vector<tuva::NotificationReport> reports;
    bool measures = false;
};

struct TraceWarningTest : vesp::ScheduleTest {
    TraceWarningTest() {
        Put<IBalloonQueue>(around);
        Put<tuva::IPerfmonLogic>(around);
        Put<tuva::IEventReportWriter>(around);
        Put<tuva::ITraceControl>(channels);
        Put<pp::IUiSessionsProvider>(uis);
        PutEvents<IUiSessionEvents>();
        PutEvents<tuva::ITraceChannelEvents>();
        PutEvents<tuva::IPerformanceTracesEvents>();
        Register(kTraceWarningNotification);
    }
    // Changes the state before firing, because the logic doesn't trust the event alone but asks
    // for the current state when it handles it.
    void Switch(std::uint32_t channel, bool on) {
        using Sink = tuva::ITraceChannelEvents;
        tuva::Check(on ? channels->EnableChannel(channel, 700) : channels->DisableChannel(channel));
        Fire(on ? &Sink::OnChannelEnabled : &Sink::OnChannelDisabled, channel);
        Settle();
    }
    void Measure(bool on) {
        using Sink = tuva::IPerformanceTracesEvents;
        around->measures = on;
        Fire(on ? &Sink::OnPerformanceTracesEnabled : &Sink::OnPerformanceTracesDisabled);
        Settle();
    }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
    const tuva::InterfacePtr<FakeTraceControl> channels = tuva::Make<FakeTraceControl>();
    const tuva::InterfacePtr<FakeUiSessions> uis = tuva::Make<FakeUiSessions>();
};

TEST_F(TraceWarningTest, WarnsUntilAllWatchedTracesAreOff) {
    uis->connected = {kUi};
    Fire(&IStartupEvent::OnStartup, true);
    Switch(2, true);
    // Channel 2 isn't watched, so nothing is scheduled.
    EXPECT_FALSE(DueIn(kSchedule));
    Switch(4, true);
    Switch(1, true);
    EXPECT_EQ(DueIn(kSchedule), 4h);
    EXPECT_TRUE(around->balloons.empty());
    Advance(4h);
    ASSERT_EQ(around->balloons.size(), 1u);
    const Balloon balloon = around->balloons[0];
    EXPECT_EQ(balloon.notificationId, 199012u);
    EXPECT_EQ(balloon.displayType, 1u);
    EXPECT_EQ(balloon.params.GetSerId(), tuva::SerId{0x84038CC5});
    EXPECT_EQ(balloon.toast.displayMode, BalloonDisplayMode::ForceShow);

    // Turns the sources off one after another: channel 4 and then the performance traces keep the
    // warning alive, and only the last one takes away schedule and balloon.
    Switch(1, false);
    Measure(true);
    Switch(4, false);
    EXPECT_EQ(DueIn(kSchedule), 4h);
    EXPECT_EQ(around->balloons.size(), 1u);
    Measure(false);
    EXPECT_FALSE(DueIn(kSchedule));
    EXPECT_TRUE(around->balloons.empty());
}

TEST_F(TraceWarningTest, WarnsOnlyIfAUserInterfaceIsConnected) {
    around->measures = true;
    Fire(&IStartupEvent::OnStartup, true);
    // This session was never added, so removing it must do no harm.
    Fire(&IUiSessionEvents::OnUiDisconnected, kUi);
    Advance(4h);
    EXPECT_TRUE(around->balloons.empty());
    Fire(&IUiSessionEvents::OnUiConnected, kUi);
    EXPECT_EQ(around->balloons.size(), 1u);

    Get<support_tools::ITraceWarningNotification>()->SetWriteReportMode(true);
    // A foreign schedule id must be ignored; otherwise there would be two reports below.
    Fire(&IScheduledEvent::OnScheduledEvent, kSchedule + 1);
    Advance(4h);
    // The balloon shown on connection is withdrawn even though its successor is a report.
    EXPECT_TRUE(around->balloons.empty());
    ASSERT_EQ(around->reports.size(), 1u);
    EXPECT_EQ(around->reports[0].eventId, 2404u);
    EXPECT_EQ(around->reports[0].kind, 3u);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_FALSE(DueIn(kSchedule));
}

}  // namespace
}  // namespace bl::support
