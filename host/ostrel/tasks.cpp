// The task manager's tasks and their schedules.
#include <algorithm>

#include "task_manager.h"
#include "winapi/sync.h"
#include "winapi/time.h"

namespace host {

using namespace ost;
using ost::error_t;

namespace {

// Seconds before a schedule may start a task again after an attempt or a run. Until the module has processed
// the end of a run on its own thread, it plans the next one by an earlier run.
constexpr std::int64_t kPauseAfterAttempt = 60;

// Widening before the multiplication matters: more than 4,294,967 seconds would overflow 32 bits
// of milliseconds.
std::uint64_t After(std::uint32_t seconds) {
    return winapi::GetTickCount64() + std::uint64_t{seconds} * 1000;
}

// Rounds up to whole milliseconds, because a wait that ended early would find nothing due. With
// 10,000 ticks per millisecond, 15,000 ticks become 14,999 / 10,000 + 1 = 2 ms, and 10,000 become
// 1 ms. A time in the past gives 0 instead of an unsigned wraparound.
Alarm::Delay DelayUntil(tuva::DateTime time) {
    constexpr std::uint64_t kPerMillisecond = tuva::DateTime::kPerSecond / 1000;
    const std::uint64_t now = tuva::DateTime::Now().ticks();
    return Alarm::Delay(time.ticks() <= now ? 0 : (time.ticks() - now - 1) / kPerMillisecond + 1);
}

std::uint32_t UnixNow() {
    return static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds());
}

}  // namespace

// One run of a task. Without a runner, the profile only counts as running until it is stopped.
struct TaskManager::Run {
    std::uint32_t id;
    std::string name;
    // Null for a persistent profile whose type has no registered runner.
    std::shared_ptr<TaskRunner> runner;
    std::stop_source stop;
    std::thread thread;
    // Both are guarded by the task manager's `mutex_`. `running` is set at the end of Begin, and
    // tells Stop that it may end a run without a runner itself. `ending` lets only the first call
    // of End take effect.
    bool running = false, ending = false;
    std::atomic<bool> failed = false;  // set by the host, whatever the runner returns
    // Set once the run has left `runs_`, so whoever waits for it can start the task again at once.
    tuva::windows::Event ended;

    void AwaitEnd(std::uint32_t milliseconds) const {
        if (Failed(ended.Wait(milliseconds)))
            std::ignore = ended.Wait(milliseconds);  // retry: objects that the run uses may be destroyed next
    }
};

// The returned pointer shares ownership, so callers can go on using the run after they release the
// lock, even if it ends meanwhile.
TaskManager::RunPtr TaskManager::FindRun(const std::function<bool(const Run&)>& matches) {
    const auto found =
        std::find_if(runs_.begin(), runs_.end(), [&](const RunPtr& run) { return matches(*run); });
    return found == runs_.end() ? nullptr : *found;
}

std::string TaskManager::NameOf(std::uint32_t taskId) {
    std::scoped_lock lock(mutex_);
    const RunPtr run = FindRun([&](const Run& each) { return each.id == taskId; });
    return run ? run->name : "";
}

// Registers the run before asking the product, so that a second start of the same task gets sFalse
// while the first is still being decided. The product is asked without the lock, since it may call
// back into the task manager.
error_t TaskManager::Start(const std::string& name, bool scheduled, Object* client) {
    const auto run = std::make_shared<Run>();
    // Created first, so a failure here leaves no registered run behind.
    if (const tuva::result_t made = run->ended.Create(false); Failed(made))
        return ost_tuva::TuvaResultToOstrelError(made);
    cProfile task;
    {
        std::scoped_lock lock(mutex_);
        const cProfileEx* const profile = profiles_.Find(name);
        if (!profile) return eNotFound;
        if (!profile->cfg.enabled) return eProhibited;
        if (stopping_) return eNotReady;
        // Uses the profile's own spelling, because the lookup also accepts "updater" for "Updater"
        // and runs are compared by exact name.
        run->name = ToUtf8(profile->name);
        if (FindRun([&](const Run& each) { return each.name == run->name; })) return sFalse;
        const auto runner = runners_.find(ToUtf8(profile->type));
        if (runner == runners_.end() && !profile->persistent) return eNotSupported;
        if (runner != runners_.end()) run->runner = runner->second;
        run->id = ++lastTask_;
        // Registered under the same lock that covered the `stopping_` check: either this start is
        // refused, or StopProduct finds the run in its list.
        runs_.push_back(run);
        task = *profile;
    }
    // A refused run was never announced, so it is withdrawn without a state message and without
    // End. A Stop may have found it already, hence the event is set too.
    if (const error_t error = Allow(task, scheduled, client); Failed(error)) {
        std::scoped_lock lock(mutex_);
        std::erase(runs_, run);
        runRemoved_.notify_all();
        std::ignore = run->ended.Set();
        return error;
    }
    SetState(*run, TaskState::Starting);
    Begin(run);
    return sOk;
}

// Without product logic, the start is allowed. A scheduled start has to pass two questions, first
// ScheduledStart and then StartTask; a manual one is asked only the second.
error_t TaskManager::Allow(const cProfile& task, bool scheduled, Object* client) {
    const auto product = logic();
    if (!product) return sOk;
    cTaskStartInfo information;
    information.scheduled = scheduled;
    information.initiator = client;
    if (scheduled) {
        const error_t error =
            product->AskAction(&task, ActionId::ScheduledStart, &information, nullptr, nullptr);
        if (Failed(error)) return error;
    }
    return product->AskAction(&task, ActionId::StartTask, &information, nullptr, nullptr);
}

// Prepares the settings, announces the Running state and starts the runner's thread. If the
// profile was deleted meanwhile, `settings` stays null and the runner receives a null pointer.
void TaskManager::Begin(const RunPtr& run) {
    SerializablePtr settings;
    std::int32_t level = 0;
    {
        std::scoped_lock lock(mutex_);
        if (const cProfileEx* const profile = profiles_.Find(run->name)) {
            settings = profile->cfg.settings;
            level = static_cast<std::int32_t>(profile->cfg.level);
        }
    }
    if (settings) CustomizeOne(run->name, *settings, level, CustomizeReason::Run);
    SetState(*run, TaskState::Running);

    // The thread shares ownership of the run, which therefore outlives its removal from `runs_`.
    // If the runner throws, `result` keeps eUnexpected and the run still ends.
    auto work = [this, run, settings = std::move(settings)] {
        error_t result = eUnexpected;
        std::ignore = tuva::Guarded(
            tuva::ModuleTracer(), [&] { result = run->runner->Run(settings.get(), run->stop.get_token()); });
        End(run, result);
    };
    // Held while the thread is created: a runner that returns immediately blocks in End until
    // `run->thread` is assigned, so End can hand the thread over for joining.
    std::unique_lock lock(mutex_);
    run->running = true;
    tuva::result_t begun = tuva::sOk;
    if (run->runner) {
        begun = tuva::Guarded(tuva::ModuleTracer(), [&] { run->thread = std::thread(std::move(work)); });
        // From here on, the new thread calls End.
        if (Succeeded(begun)) return;
    } else if (!run->stop.stop_requested()) {
        // The run stays registered until Stop ends it. A stop requested before `running` was set
        // is handled below instead, because Stop left the ending to this method.
        return;
    }
    // End takes the same lock, which isn't recursive.
    lock.unlock();
    End(run, ost_tuva::TuvaResultToOstrelError(begun));
}

// Copies the profile under the lock and sends the copy after releasing it, so receivers can call
// the task manager. Nothing is sent if the profile no longer exists.
void TaskManager::SetState(const Run& run, TaskState state) {
    cProfile changed;
    {
        std::scoped_lock lock(mutex_);
        cProfileEx* const profile = profiles_.Find(run.name);
        if (!profile) return;
        profile->taskId = static_cast<std::int32_t>(run.id);
        profile->state = state;
        changed = *profile;
    }
    SendProfile(kProfileStateChanged, std::move(changed));
}

// Reached from the runner's thread, from Stop for a run without a runner, or from Begin if the
// thread couldn't start or a stop came early. Stop and Begin may both get here for one run; the
// second call returns without effect.
void TaskManager::End(const RunPtr& run, error_t result) {
    const bool failed = run->failed;
    if (failed) result = eUnspecifiedError;
    {
        std::scoped_lock lock(mutex_);
        if (std::exchange(run->ending, true)) return;
        // Stored before SetState, so the final state message already carries the result and the
        // time.
        if (cProfileEx* const profile = profiles_.Find(run->name)) {
            profile->result = Code(result);
            profile->lastRunTime = UnixNow();
        }
    }
    // When the product stops, objects that a runner uses may end before it receives the stop request.
    const bool stopped = !failed && (run->stop.stop_requested() || result == eOperationCancelled);
    // FailTask also requests a stop, but its flag takes precedence: `stopped` is false, the result
    // is eUnspecifiedError, and the state becomes Failed rather than Stopped.
    const TaskState state = stopped          ? TaskState::Stopped
                            : Failed(result) ? TaskState::Failed
                                             : TaskState::Completed;
    // StopProduct waits for this run, so continue even if a step fails.
    const auto attempt = [](auto step) { return tuva::Guarded(tuva::ModuleTracer(), step); };
    // Must precede Arm, which derives the pause from this time.
    std::ignore = attempt([&] {
        std::scoped_lock lock(mutex_);
        lastAttempts_[run->name] = LocalNow();
    });
    std::ignore = attempt([&] { SetState(*run, state); });
    // Plan the next run before anyone who waits for this one continues.
    if (Failed(attempt([&] { Arm(run->name); })))
        Later(kPauseAfterFailure, [this, name = run->name] { Arm(name); });
    {
        std::scoped_lock lock(mutex_);
        // Cleared only after the final state message, which still carries the run's ID.
        if (cProfileEx* const profile = profiles_.Find(run->name)) profile->taskId = -1;
        std::erase(runs_, run);
        runRemoved_.notify_all();
        // A thread can't join itself, so JoinFinished does it later.
        if (run->thread.joinable()) finished_.push_back(std::move(run->thread));
    }
    std::ignore = run->ended.Set();
    // Only sets a due time and wakes the alarm; Tick does the writing.
    StoreWithin(0);
}

// Returns false if the deadline passes while a run still uses the runner. It depends on
// `runRemoved_` being notified wherever a run is erased.
bool TaskManager::AwaitRuns(const TaskRunner& runner, Deadline deadline) {
    std::unique_lock lock(mutex_);
    return runRemoved_.wait_until(lock, deadline, [&] {
        return !FindRun([&](const Run& each) { return each.runner.get() == &runner; });
    });
}

// Returns sFalse if the task isn't running. With `wait` 0 it only requests the stop. The run's own
// thread must not wait here, since the event is set by that thread.
error_t TaskManager::Stop(const std::string& name, std::uint32_t wait, bool asFailed) {
    RunPtr run;
    {
        std::scoped_lock lock(mutex_);
        const cProfileEx* const profile = profiles_.Find(name);
        if (!profile) return eNotFound;
        run = FindRun([&](const Run& each) { return each.name == ToUtf8(profile->name); });
        if (!run) return sFalse;
    }
    // Set before the stop request, so a runner that reacts at once already ends as failed.
    if (asFailed) run->failed = true;
    run->stop.request_stop();
    bool endHere;
    {
        std::scoped_lock lock(mutex_);
        // Begin sets `running` and checks for a stop request under this lock, so a run without a
        // runner is ended here, there or by both, but is never missed.
        endHere = run->running && !run->runner;
    }
    if (endHere) End(run, sOk);
    if (wait) run->AwaitEnd(wait);
    return sOk;
}

// Only the low byte selects the action, so requests that differ in higher bits share a case.
error_t TaskManager::Request(const std::string& name, TaskRequest request, Object* client,
                             std::uint32_t wait) {
    switch (TaskRequest{static_cast<std::uint32_t>(request) & 0xFF}) {
        case TaskRequest::Start:
            return Start(name, false, client);
        case TaskRequest::Stop:
            return Stop(name, wait);
        case TaskRequest::Restart:
            // Waits without limit, because Start would return sFalse while the old run is
            // registered. A task that isn't running gives sFalse here and is simply started.
            if (const error_t error = Stop(name, winapi::INFINITE); Failed(error)) return error;
            return Start(name, false, client);
        default:
            return eInvalidArgument;
    }
}

error_t TaskManager::SetProfileState(std::string_view name, TaskRequest request, Object* client,
                                     std::uint32_t delay, std::uint32_t wait) {
    const std::string own(name);
    // Both 0 and ~0 mean immediately. Otherwise the call below only checks that the profile
    // exists; whether it is enabled is decided when the delay has passed.
    if (delay == 0 || delay == ~0u) return Request(own, request, client, wait);
    bool enabled;
    if (const error_t error = QueryProfileFlag(name, enabled); Failed(error)) return error;
    // The client may no longer exist then.
    Later(delay, [this, own, request] { std::ignore = Request(own, request, nullptr, 0); });
    return sOk;
}

error_t TaskManager::OpenTask(std::uint32_t, std::string_view name, std::uint32_t, Object* client) {
    const error_t error = Start(std::string(name), false, client);
    return error == sFalse ? sOk : error;
}

// Doesn't end the task; it only reports whether the ID belongs to a current run.
error_t TaskManager::ReleaseTask(std::uint32_t taskId) {
    return NameOf(taskId).empty() ? eNotFound : sOk;
}

error_t TaskManager::GetTaskState(std::uint32_t taskId, TaskState& state) {
    cProfileBase task;
    const error_t error = GetTaskInfo(taskId, task);
    if (Succeeded(error)) state = task.state;
    return error;
}

error_t TaskManager::SetTaskState(std::uint32_t taskId, TaskRequest request, Object* client, std::uint32_t) {
    const std::string name = NameOf(taskId);
    return name.empty() ? eNotFound : Request(name, request, client, 0);
}

error_t TaskManager::GetTaskInfo(std::uint32_t taskId, Serializable& record) {
    const std::string name = NameOf(taskId);
    cProfileEx task;
    if (name.empty() || Failed(GetProfileInfo(name, task))) return eNotFound;
    // Clients would receive the passwords unprotected.
    Profiles::Visit(task, [](cProfileEx& each) { each.cfg.runAs.password.clear(); });
    return ReadPart(task, record);
}

// Affects the current run only and doesn't touch the profile. The record is cloned because the
// product may customize it. A run without a runner accepts the settings without using them.
error_t TaskManager::SetTaskInfo(std::uint32_t taskId, const Serializable& record) {
    RunPtr run;
    {
        std::scoped_lock lock(mutex_);
        run = FindRun([&](const Run& each) { return each.id == taskId; });
    }
    if (!run) return eNotFound;
    const SerializablePtr settings(record.Clone());
    CustomizeOne(run->name, *settings, kCustomLevel, CustomizeReason::Run);
    if (run->runner) run->runner->ChangeSettings(*settings);
    return sOk;
}

// --- Start and stop of the product --------------------------------------------------------------------

error_t TaskManager::StartProduct() {
    // Sent while `started_` is still false, so an Arm called during the product's start plans
    // nothing; the loop at the end plans for each profile.
    const error_t error = SendMessage(MessageClass::Core, kStart, nullptr, {});
    if (error == eUnspecifiedError) return sFalse;
    if (Failed(error)) return error;
    std::vector<std::string> names;
    {
        std::scoped_lock lock(mutex_);
        if (stopping_) return eNotReady;
        started_ = true;
        // Only the names are collected here, because Arm takes the lock itself.
        Profiles::Visit(profiles_.product(), [&](cProfileEx& each) { names.push_back(ToUtf8(each.name)); });
    }
    std::ignore = SendMessage(MessageClass::Core, kStartupFinished, nullptr, {});
    for (const std::string& name : names) Arm(name);
    return sOk;
}

void TaskManager::StopProduct() {
    std::vector<RunPtr> runs;
    {
        std::scoped_lock lock(mutex_);
        stopping_ = true;
        started_ = false;
        runs = runs_;
    }
    // Requests all stops before the first wait, so the runs wind down side by side.
    for (const RunPtr& run : runs) std::ignore = Stop(run->name, 0);
    for (const RunPtr& run : runs) run->AwaitEnd(winapi::INFINITE);
}

// Starts the enabled persistent profiles. A failure doesn't keep the others from starting; the
// first error is returned. A profile that already runs gives sFalse and isn't an error.
error_t TaskManager::StartDelayedTasks() {
    std::vector<std::string> names;
    {
        std::scoped_lock lock(mutex_);
        delayedTasksStarted_ = true;
        Profiles::Visit(profiles_.product(), [&](cProfileEx& each) {
            if (each.persistent && each.cfg.enabled) names.push_back(ToUtf8(each.name));
        });
    }
    error_t first = sOk;
    for (const std::string& name : names) {
        const error_t error = Start(name, false, nullptr);
        if (Failed(error) && Succeeded(first)) first = error;
    }
    return first;
}

// --- Time ---------------------------------------------------------------------------------------------

// A future attempt was recorded before the clock was set back.
DateTime TaskManager::EndOfPause(const std::string& name) {
    // Both callers read kNoTime as no pause. An attempt at 12:00:00 otherwise gives 12:01:00.
    const auto attempt = lastAttempts_.find(name);
    if (attempt == lastAttempts_.end() || attempt->second > LocalNow()) return kNoTime;
    return Shift(attempt->second, kPauseAfterAttempt);
}

// Plans the next run by the profile's schedule, after the product has customized it.
void TaskManager::Arm(const std::string& name) {
    cTaskSchedule schedule;
    std::int32_t level;
    DateTime earliest;
    std::uint64_t plan;
    {
        std::scoped_lock lock(mutex_);
        const cProfileEx* const profile = profiles_.Find(name);
        if (!profile || !started_) return;
        // Numbered together with reading the settings, so a higher number means a plan from
        // settings at least as new.
        plan = ++plans_[name];
        schedule = profile->cfg.schedule;
        level = static_cast<std::int32_t>(profile->cfg.level);
        // A disabled profile takes the path below that deletes its schedule.
        if (!profile->cfg.enabled) schedule.mode = ScheduleMode::ByHand;
        earliest = EndOfPause(name);
    }
    if (schedule.mode == ScheduleMode::Automatic)
        CustomizeOne(name, schedule, level, CustomizeReason::Schedule);

    // A newer Arm may overtake this one while the product customizes the schedule. The number is
    // checked and the schedule written under `arming_`, so an outdated plan gives up, and a newer
    // one that starts after the check writes last. Lock `arming_` before `mutex_`.
    std::scoped_lock arming(arming_);
    if (std::scoped_lock lock(mutex_); plans_[name] != plan) return;
    const std::uint32_t id = ScheduleId(name);
    if (schedule.mode != ScheduleMode::Automatic || schedule.firstRunTime == 0) {
        std::ignore = schedules_.Delete(MessageClass::Profiles, id);
        return;
    }
    ScheduleSettings settings;
    settings.name = String(name);
    // The latest of three times wins: the planned time, the end of the pause, and the service
    // start plus the delay in minutes. For a plan at 12:00, a pause until 12:01 and a service
    // start at 11:58 with a delay of 5, the run is due at 12:03. If the clock was set back before
    // the service start, the delay counts from now.
    settings.firstRunTime =
        std::max({DateTimeFromDateTime(tuva::DateTime::FromEpochSeconds(schedule.firstRunTime)), earliest,
                  Shift(std::min(serviceStart_, LocalNow()), std::int64_t{schedule.startDelay} * 60)});
    settings.waitForInternet = schedule.needsInternet;
    std::ignore = schedules_.Set(MessageClass::Profiles, id, settings, nullptr, nullptr);
}

void TaskManager::SetOnline(bool online) {
    online_ = online;
    alarm_.Wake();
}

void TaskManager::EnableModuleSchedules(bool enabled) {
    moduleSchedules_ = enabled;
    alarm_.Wake();
}

void TaskManager::Later(std::uint32_t seconds, std::function<void()> action) {
    {
        std::scoped_lock lock(mutex_);
        later_.emplace(After(seconds), std::move(action));
    }
    alarm_.Wake();
}

void TaskManager::StoreWithin(std::uint32_t seconds) {
    {
        std::scoped_lock lock(mutex_);
        // An earlier request stays in force, and kNotWanted is the largest value, so it gives way
        // to a real time.
        storeAt_ = std::min(storeAt_, After(seconds));
    }
    alarm_.Wake();
}

void TaskManager::JoinFinished() {
    std::vector<std::thread> finished;
    {
        std::scoped_lock lock(mutex_);
        // Joined outside the lock, because a finished thread may still need it for StoreWithin at
        // the end of End.
        finished.swap(finished_);
    }
    for (std::thread& thread : finished) thread.join();
}

// Does the work that is due and returns the time until the next: joins threads, runs delayed
// actions, fires schedules, and stores.
Alarm::Delay TaskManager::Tick() {
    JoinFinished();
    std::vector<std::function<void()>> actions;
    {
        std::scoped_lock lock(mutex_);
        const std::uint64_t now = winapi::GetTickCount64();
        const auto end = later_.upper_bound(now);
        for (auto action = later_.begin(); action != end; ++action)
            actions.push_back(std::move(action->second));
        // Removed before they run. The actions run without the lock, since they take it themselves
        // and may add new ones.
        later_.erase(later_.begin(), end);
    }
    for (const auto& action : actions) std::ignore = tuva::Guarded(tuva::ModuleTracer(), action);

    const auto mayFire = [&](const Schedules::Key& key) {
        return moduleSchedules_ || key.messageClass != MessageClass::Schedules;
    };
    DateTime looked = LocalNow();  // what becomes due later is for the next check
    bool store = false;
    // Read again after each schedule, so StopProduct also ends a long series.
    while (started_) {
        const auto due = schedules_.TakeDue(looked, online_, mayFire);
        if (!due) break;
        store = true;
        // The schedule has already been taken, so after an exception only this delayed retry can
        // still fire it.
        if (Failed(tuva::Guarded(tuva::ModuleTracer(), [&] { Fire(*due); })))
            Later(kPauseAfterFailure, [this, key = *due] { Fire(key); });
    }
    {
        std::scoped_lock lock(mutex_);
        store |= storeAt_ <= winapi::GetTickCount64();
        // Cleared before storing, so a request that arrives while the file is written isn't lost.
        if (store) storeAt_ = kNotWanted;
    }
    if (store && Failed(FlushSettings())) StoreWithin(kPauseAfterFailure);

    const Alarm::Delay look = DelayUntil(schedules_.NextLook(looked));
    std::scoped_lock lock(mutex_);
    const std::uint64_t next = later_.empty() ? storeAt_ : std::min(storeAt_, later_.begin()->first);
    if (next == kNotWanted) return look;
    const std::uint64_t now = winapi::GetTickCount64();
    // An overdue time gives 0 instead of wrapping: with `next` 5000, `now` 5200 gives 0 and `now`
    // 4200 gives 800.
    return std::min(look, Alarm::Delay(next - std::min(next, now)));
}

// A schedule of another class becomes a message whose ID is the schedule's own. One of the
// Profiles class holds only a hash of the name, so the profile is found by hashing each name.
void TaskManager::Fire(const Schedules::Key& key) {
    if (key.messageClass != MessageClass::Profiles) {
        std::ignore = SendMessage(key.messageClass, MessageId{key.id}, nullptr, {});
        return;
    }
    std::string name;
    bool paused;  // planned before the last run ended
    {
        std::scoped_lock lock(mutex_);
        Profiles::Visit(profiles_.product(), [&](cProfileEx& each) {
            if (ScheduleId(ToUtf8(each.name)) == key.id) name = ToUtf8(each.name);
        });
        if (name.empty()) return;
        paused = LocalNow() < EndOfPause(name);
        // Recorded before the start, so a refused start is also followed by the pause.
        if (!paused) lastAttempts_[name] = LocalNow();
    }
    // After sOk, End plans the next run. Any other result, including sFalse for a task that
    // already runs, leaves that to this call.
    if (paused || Start(name, true, nullptr) != sOk) Arm(name);
}

}  // namespace host
