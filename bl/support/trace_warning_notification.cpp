// Warns users that traces are enabled: when a user interface connects, and every four hours.
#include <algorithm>
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/support/trace_warning.h"
#include "tuva/bool_text.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/trace_control.h"
#include "tuva/host/trace_events.h"

namespace bl::support {
namespace {

using namespace product_platform;
using namespace support_tools;
using tuva::result_t;

// Ties together Add, Remove and OnScheduledEvent, which have to use the same id.
constexpr std::uint32_t kWarningSchedule = 0xE4F8E514;
constexpr std::chrono::hours kRepeatPeriod{4};
constexpr char kToastTag[] = "TracesWarning";
constexpr std::uint32_t kNotificationId = 0x00030964, kReportEventId = 2404;
// Serves both as the filter for channel events and as the list that IsTracesEnabled checks, so the
// two can't disagree.
constexpr std::uint32_t kChannels[] = {1, 4, 3};

// Keeps one repeating schedule as long as a watched channel or the performance traces are on.
// Changes of either source go through the pipeline as sequential tasks, which look up the current
// state when they run. ShowWarning is the common end of both triggers, the schedule and a new
// connection.
class TraceWarningNotification final
    : public Logic<TraceWarningNotification, Requires<IBalloonQueue, pp::IUiSessionsProvider>,
                   MayUse<IScheduler>, Uses<tuva::IEventReportWriter>, Serves<ITraceWarningNotification>,
                   Listens<tuva::ITraceChannelEvents, IUiSessionEvents, tuva::IPerformanceTracesEvents>,
                   CreatedBy<IStartupEvent, IGoingToStopEvent, IScheduledEvent>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0xE1C2385B};
    static constexpr char kName[] = "TraceWarningNotification";

    // Subscribes before asking for the connected sessions, so that one connecting in between isn't
    // missed. Events may thus arrive during construction, which is why filling uis_ needs the
    // lock.
    explicit TraceWarningNotification(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<tuva::ITraceChannelEvents>();
        std::ignore = Subscribe<IUiSessionEvents>();
        std::ignore = Subscribe<tuva::IPerformanceTracesEvents>();
        tuva::vector_t<UiSessionInfo> connected;
        std::ignore = TUVA_TRY(tracer(), Get<pp::IUiSessionsProvider>().GetUiSessions(connected));
        std::scoped_lock lock(generalLock_);
        for (const UiSessionInfo& ui : connected) uis_.insert(ui.guiId);
    }

    // Takes effect with the next warning; the flag is atomic because this call takes no lock.
    void SetWriteReportMode(bool writeReport) override { writeReport_ = writeReport; }

    result_t OnChannelEnabled(std::uint32_t channel) override {
        if (std::ranges::count(kChannels, channel) == 0) return tuva::sOk;
        return PushSequentialTask([this] {
            TUVA_TRACE(tracer(), 700) << "Traces turned on";
            // If performance traces are on, the schedule already exists.
            if (!IsPerformanceTracesEnabled()) SetupRepeatedWarnings();
        });
    }
    result_t OnChannelDisabled(std::uint32_t channel) override {
        if (std::ranges::count(kChannels, channel) == 0) return tuva::sOk;
        return PushSequentialTask([this] {
            TUVA_TRACE(tracer(), 700) << "Traces turned off";
            // Another watched channel may still be on: turning off channel 1 while 4 is on changes
            // nothing.
            if (!IsPerformanceTracesEnabled() && !IsTracesEnabled()) EndWarnings();
        });
    }
    result_t OnPerformanceTracesEnabled() override {
        return PushSequentialTask([this] {
            TUVA_TRACE(tracer(), 700) << "Performance traces turned on";
            if (!IsTracesEnabled()) SetupRepeatedWarnings();
        });
    }
    result_t OnPerformanceTracesDisabled() override {
        return PushSequentialTask([this] {
            TUVA_TRACE(tracer(), 700) << "Performance traces turned off";
            // The event itself says that performance traces are off, so only the channels are
            // asked.
            if (!IsTracesEnabled()) EndWarnings();
        });
    }

    // Warns at once instead of leaving a new user to wait up to four hours. The schedule isn't
    // touched, so the next repeated warning comes at its usual time.
    result_t OnUiConnected(const UiSessionInfo& session) override {
        return Guarded([&] {
            {
                // Held only for the insertion, since ShowWarning takes the same lock. The session
                // must be in uis_ by then, or the warning would be skipped.
                std::scoped_lock lock(generalLock_);
                uis_.insert(session.guiId);
            }
            const bool traces = IsTracesEnabled(), performanceTraces = IsPerformanceTracesEnabled();
            if (!traces && !performanceTraces) return;
            TUVA_TRACE(tracer(), 300)
                << "OnUiConnected. Traces enabled = " << tuva::YesOrNo(traces)
                << ", performance traces enabled = " << tuva::YesOrNo(performanceTraces);
            ShowWarning();
        });
    }
    result_t OnUiDisconnected(const UiSessionInfo& session) override {
        std::scoped_lock lock(generalLock_);
        uis_.erase(session.guiId);
        return tuva::sOk;
    }

    // Traces may have been on before this logic existed, and then no event announces them. Nothing
    // is shown right away: the first warning comes after four hours or with a connection.
    result_t OnStartup(bool) override {
        return Guarded([&] {
            if (IsTracesEnabled() || IsPerformanceTracesEnabled()) SetupRepeatedWarnings();
        });
    }
    result_t OnGoingToStop() override {
        return Guarded([&] { CancelRepeatedWarnings(); });
    }
    // Events of other schedules arrive here too and are ignored.
    result_t OnScheduledEvent(std::uint32_t id) override {
        return id == kWarningSchedule ? Guarded([&] { ShowWarning(); }) : tuva::sOk;
    }

private:
    bool IsTracesEnabled() { return tuva::IsTracingEnabledForAny(*context().locator, kChannels); }

    // Counts a failed lookup or call as "off": the result must be a success and slot 0 nonzero.
    // The interface isn't among those declared for the class, so it is looked up on each call and
    // may be absent.
    bool IsPerformanceTracesEnabled() {
        tuva::PerfmonSettings settings{};
        const result_t result = Guarded([&] {
            tuva::InterfacePtr<tuva::IPerfmonLogic> perfmonLogic;
            const result_t found =
                TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*context().locator, perfmonLogic),
                             "tuva::GetInterface(GetServiceLocator(), perfmonLogic.Ref())");
            return Failed(found) ? found : TUVA_TRY(tracer(), perfmonLogic->GetSettings(settings));
        });
        return Succeeded(result) && settings[0] != 0;
    }

    // The scheduler is declared under MayUse, so null is a normal answer; callers then skip their
    // step, and only connections bring warnings.
    IScheduler* FindScheduler() {
        IScheduler* const scheduler = Find<IScheduler>();
        if (!scheduler) {
            TUVA_TRACE(tracer(), 300) << "Scheduler isn't available";
        }
        return scheduler;
    }
    // StartAfter puts the first warning four hours from now, not at the moment when traces are
    // turned on.
    void SetupRepeatedWarnings() {
        TUVA_TRACE(tracer(), 300) << "Setup repeated warning notifications";
        if (IScheduler* const scheduler = FindScheduler())
            tuva::Check(scheduler->Add(Schedule(kWarningSchedule, "TraceWarning")
                                           .StartAfter(kRepeatPeriod)
                                           .RepeatEverySeconds(kRepeatPeriod)));
    }
    void CancelRepeatedWarnings() {
        TUVA_TRACE(tracer(), 700) << "Cancel repeated warning notifications";
        if (IScheduler* const scheduler = FindScheduler()) std::ignore = scheduler->Remove(kWarningSchedule);
    }
    void RevokeWarningBalloon() { std::ignore = Get<IBalloonQueue>().RemoveByToastTag(kToastTag); }
    void EndWarnings() {
        CancelRepeatedWarnings();
        RevokeWarningBalloon();
    }

    // Runs for the schedule and for new connections; does nothing if no user interface is there to
    // see the warning.
    void ShowWarning() {
        // The lock lives until the end of this if statement, so it is released before the calls to
        // the balloon queue.
        if (std::scoped_lock lock(generalLock_); uis_.empty()) {
            TUVA_TRACE(tracer(), 800) << "No any active UI. Skip warning notification";
            return;
        }
        // Withdraws the previous balloon first, so repeated warnings don't pile up. This also
        // applies in report mode, where a balloon from before the switch would otherwise remain.
        RevokeWarningBalloon();
        TUVA_TRACE(tracer(), 700) << "Publishing Traces Warning Balloon";
        if (writeReport_) return WriteReport();
        const Balloon balloon{.notificationId = kNotificationId,
                              .params = tuva::any_struct_t(TracesWarningParams()),
                              .displayType = 1,
                              .toast = {.tag = kToastTag, .displayMode = BalloonDisplayMode::ForceShow}};
        tuva::Check(Get<IBalloonQueue>().PushBalloon(balloon, nullptr));
    }
    void WriteReport() {
        // A local object passed by pointer, so it is valid only during the WriteReport call.
        const tuva::NotificationReport report{
            {.eventId = kReportEventId, .kind = 3, .time = tuva::DateTime::Now()}};
        TUVA_TRACE(tracer(), 700) << "TraceWarning notification. WriteReport";
        tuva::Check(Get<tuva::IEventReportWriter>().WriteReport(
            {&report, &tuva::DescriptorOf<tuva::NotificationReport>()}));
    }

    std::set<UiSessionId> uis_;  // a set, because the constructor and an event may add the same session
    std::atomic<bool> writeReport_ = false;
};

}  // namespace

// Without extern, a const at namespace scope would have internal linkage, and declarations of the
// record in other files wouldn't find it.
extern const LogicRegistryRecord kTraceWarningNotification =
    LogicRegistryRecord::Of<TraceWarningNotification>();

}  // namespace bl::support
