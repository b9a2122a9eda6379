// The task manager keeps and fires the schedules; this logic turns its messages into events.
#include "bl/core/scheduler.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"
#include "ostrel/services.h"

namespace product_platform {
namespace {

using ost::ITaskScheduler;
using ost::MessageClass;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::result_t;

constexpr MessageClass kOwnClass = MessageClass::Schedules;
constexpr std::uint32_t kDefaultDelayMilliseconds = 10'000;

class Scheduler final : public Logic<Scheduler, Serves<IScheduler>,
                                     CreatedBy<IStartupEvent, IGoingToStopEvent>, Fires<IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x96227971};
    static constexpr char kName[] = "scheduler";

    explicit Scheduler(Context context) : Logic(std::move(context)) {
        AddConnection(this->context().dispatcher->RegisterHandler(
            MessageDispatcher::Mode::Listening, MessageDispatcher::Target::Object, kOwnClass,
            [this](const ost::Message& message) {
                if (!IsStopping())
                    Fire(&IScheduledEvent::OnScheduledEvent, static_cast<std::uint32_t>(message.id));
                return ost::sOk;
            },
            GetWeakSelf()));
        MarkLongLiving();
    }
    ~Scheduler() override {
        ReleaseScheduler();  // adding a persistent schedule may have acquired it again
        if (!frameworkScheduler_) return;
        TUVA_TRACE(tracer(), 700) << "Stopping tuva scheduler... ";
        std::ignore = frameworkScheduler_->Stop();
        frameworkScheduler_.reset();
        TUVA_TRACE(tracer(), 700) << "Tuva scheduler released. ";
    }

    result_t OnStartup(bool) override {
        const result_t result =
            TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, frameworkScheduler_));
        return Failed(result) ? result : frameworkScheduler_->Start();
    }
    result_t OnGoingToStop() override {
        if (ost::Root* const root = ost::GetRoot()) root->DropMessageClass(kOwnClass);
        ReleaseScheduler();
        return tuva::sOk;
    }

    std::uint32_t HashName(const char* name) override { return name ? ost::HashName(name) : 0; }

    result_t Get(std::uint32_t id, ost::ScheduleSettings* settings) override {
        return WithScheduler([&](ITaskScheduler& scheduler) {
            const result_t rc = OstrelErrorToTuvaResult(scheduler.Get(kOwnClass, id, settings));
            return rc == tuva::eNotFound ? rc : TUVA_TRY(tracer(), rc);
        });
    }
    result_t Add(const Schedule& schedule) override {
        return Set(schedule.settings().id, schedule.settings(), nullptr);
    }
    result_t Set(std::uint32_t id, const ost::ScheduleSettings& settings, const char* name) override {
        if (IsStopping() && !settings.persistent) return tuva::sFalse;
        return WithScheduler([&](ITaskScheduler& scheduler) {
            const ost::String wideName(name ? name : "");
            const result_t result =
                TUVA_TRY(tracer(), OstrelErrorToTuvaResult(scheduler.Set(kOwnClass, id, settings, nullptr,
                                                                         name ? wideName.c_str() : nullptr)));
            return Failed(result) ? result : tuva::sOk;
        });
    }
    result_t Remove(std::uint32_t id) override {
        return WithScheduler([&](ITaskScheduler& scheduler) {
            const result_t rc = OstrelErrorToTuvaResult(scheduler.Delete(kOwnClass, id));
            return rc == tuva::eNotFound ? rc : TUVA_TRY(tracer(), rc);
        });
    }

    result_t SetEnabled(bool enabled) override {
        return WithScheduler([&](ITaskScheduler& scheduler) { scheduler.SetEnabled(enabled); });
    }
    std::uint32_t GetFrequency() override {
        std::uint32_t frequency = 0;
        const result_t result =
            WithScheduler([&](ITaskScheduler& scheduler) { frequency = scheduler.GetFrequency(); });
        return Failed(result) ? tuva::Code(result) : frequency;
    }
    result_t SetFrequency(std::uint32_t milliseconds) override {
        return WithScheduler([&](ITaskScheduler& scheduler) { scheduler.SetFrequency(milliseconds); });
    }
    bool IsAvailable() override {
        ITaskScheduler* scheduler;
        return Succeeded(TryGetScheduler(scheduler));
    }

    result_t GetAll(tuva::vector_t<ScheduleInfo>& schedules) override {
        return WithScheduler([&](ITaskScheduler& scheduler) {
            ScheduleInfo info;
            for (ost::ScheduleSettings settings;
                 Succeeded(scheduler.Next(info.classId, info.id, settings));) {
                info.name = ost::ToUtf8(settings.name);
                info.nextRunTimeUTC = ost::FromSchedulerTime(settings.nextRunTime);
                schedules.push_back(info);
                TUVA_TRACE(tracer(), 700)
                    << "Found schedule, classId: " << static_cast<std::uint32_t>(info.classId)
                    << " id: " << info.id << " name: " << info.name
                    << " nextRunTimeUTC: " << info.nextRunTimeUTC;
            }
        });
    }

    result_t ChangeScheduleParameters(MessageClass classId, std::uint32_t id) override {
        return ChangeScheduleParameters(classId, id, kDefaultDelayMilliseconds);
    }
    result_t ChangeScheduleParameters(MessageClass classId, std::uint32_t id,
                                      std::uint32_t milliseconds) override {
        return WithScheduler([&](ITaskScheduler& scheduler) {
            ost::ScheduleSettings before;
            if (Failed(scheduler.Get(classId, id, &before))) return tuva::eNotFound;
            ost::ScheduleParameters stored;
            const auto* const parameters =
                Succeeded(scheduler.GetParameters(classId, id, stored)) ? &stored : nullptr;
            std::ignore = scheduler.Delete(classId, id);
            TUVA_TRACE(tracer(), 700)
                << "Change schedule parameters, classId: " << static_cast<std::uint32_t>(classId)
                << " Id: " << id << " timeshift: " << milliseconds
                << " params found: " << (parameters ? "yes" : "no");

            const ost::ScheduleSettings moved = Moved(before, std::chrono::milliseconds(milliseconds));
            const result_t result =
                TUVA_TRY(tracer(), OstrelErrorToTuvaResult(scheduler.Set(classId, id, moved, parameters)));
            if (Failed(result)) std::ignore = scheduler.Set(classId, id, before, parameters);
            return result;
        });
    }

private:
    ost::ScheduleSettings Moved(ost::ScheduleSettings settings, Schedule::Duration delay) const {
        ost::DateTime start =
            ost::ToSchedulerTime(tuva::DateTime(tuva::DateTime::Now().ticks() + delay.count()));
        // A periodic schedule starts whole periods before the requested time; the task manager steps forward
        // from there.
        if (const std::int64_t period = PeriodInSeconds(settings)) {
            TUVA_TRACE(tracer(), 700) << "Time shift seconds: " << period;
            const std::int64_t ahead = ost::SecondsBetween(ost::LocalNow(), settings.nextRunTime);
            start = ost::Shift(start, -(std::max<std::int64_t>(ahead, 0) / period + 1) * period);
        }
        settings.firstRunTime = settings.nextRunTime = start;
        if (settings.untilTime != ost::kNoTime) settings.untilTime = std::max(settings.untilTime, start);
        return settings;
    }

    template <class Action>
    result_t WithScheduler(Action action) {
        ITaskScheduler* scheduler;
        const result_t result = TUVA_TRY(tracer(), GetScheduler(scheduler));
        return Failed(result) ? result : Guarded([&] { return action(*scheduler); });
    }

    result_t GetScheduler(ITaskScheduler*& scheduler) {
        const result_t result = TryGetScheduler(scheduler);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "TryGetScheduler(scheduler) failed: result = " << result
                                      << "; Failed to get ostrel scheduler";
        }
        return result;
    }

    result_t TryGetScheduler(ITaskScheduler*& scheduler) {
        const std::scoped_lock lock(generalLock_);
        if (!scheduler_ && taskManager()) scheduler_ = taskManager()->GetService("scheduler");
        scheduler = scheduler_;
        return scheduler ? tuva::sOk : OstrelErrorToTuvaResult(ost::eNotReady);
    }

    void ReleaseScheduler() {
        const std::scoped_lock lock(generalLock_);
        if (!scheduler_) return;
        TUVA_TRACE(tracer(), 700) << "Releasing TM... ";
        taskManager()->ReleaseService(std::exchange(scheduler_, nullptr));
        TUVA_TRACE(tracer(), 700) << "Releasing TM done.";
    }

    ost::ITaskManager* taskManager() const { return context().container->GetTaskManager(); }

    ITaskScheduler* scheduler_ = nullptr;
    tuva::InterfacePtr<ost::IFrameworkScheduler> frameworkScheduler_;
};

}  // namespace

extern const LogicRegistryRecord kScheduler = LogicRegistryRecord::Of<Scheduler>();

}  // namespace product_platform
