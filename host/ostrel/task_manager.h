#pragma once

#include <condition_variable>
#include <future>
#include <map>
#include <set>
#include <stop_token>

#include "host/framework/alarm.h"
#include "host/ostrel/ostrel.h"
#include "password_copy.h"
#include "profiles.h"
#include "root.h"
#include "schedules.h"
#include "tuva/datetime.h"

namespace host {

class TaskManager final : public PermanentNode<ost::ITaskManager> {
public:
    TaskManager(Objects& objects, OstrelRoot& root, tuva::string16_t store);
    ~TaskManager();

    // For the host
    void AddRunner(std::string type, std::shared_ptr<TaskRunner> runner);
    void AddProfile(std::string_view parent, ost::cProfileEx profile);
    void SetProductLogic(std::shared_ptr<ost::IProductLogic> logic);
    void ReleaseProductLogic();   // waits until no thread uses it
    ost::error_t StartProduct();  // sFalse if it continues after Initialize
    void StopProduct();           // ends all tasks and allows no new ones
    bool AwaitDue(Deadline deadline) { return alarm_.AwaitCall(deadline); }
    bool AwaitRuns(const TaskRunner& runner, Deadline deadline);
    ost::error_t FailTask(const std::string& name) { return Stop(name, 0, /*asFailed=*/true); }
    void SetOnline(bool online);
    void EnableModuleSchedules(bool enabled);
    void DropMessageClass(ost::MessageClass messageClass);

    ost::error_t SendMessage(ost::MessageClass messageClass, ost::MessageId id, ost::Object* context,
                             ost::MessageData data) override;

    ost::error_t Initialize(std::uint32_t flags) override;
    ost::error_t GetProfileInfo(std::string_view name, ost::Serializable& record) override;
    ost::error_t SetProfileInfo(std::string_view name, const ost::Serializable& record, ost::Object* client,
                                std::uint32_t delay) override;
    ost::error_t EnableProfile(std::string_view name, bool enabled, bool recursive,
                               ost::Object* client) override;
    ost::error_t QueryProfileFlag(std::string_view name, bool& enabled) override;
    ost::error_t DeleteProfile(std::string_view name, ost::Object* client) override;
    ost::error_t CloneProfile(std::string_view parent, ost::cProfile& profile, std::uint32_t flags,
                              ost::Object* client) override;
    ost::error_t ExchangeProfileObject(std::string_view name, std::int32_t level, bool flag,
                                       ost::Serializable& record) override;
    ost::error_t SetProfileState(std::string_view name, ost::TaskRequest request, ost::Object* client,
                                 std::uint32_t delay, std::uint32_t wait) override;
    ost::error_t OpenTask(std::uint32_t first, std::string_view name, std::uint32_t third,
                          ost::Object* client) override;
    ost::error_t ReleaseTask(std::uint32_t taskId) override;
    ost::error_t GetTaskState(std::uint32_t taskId, ost::TaskState& state) override;
    ost::error_t SetTaskState(std::uint32_t taskId, ost::TaskRequest request, ost::Object* client,
                              std::uint32_t third) override;
    ost::error_t GetTaskInfo(std::uint32_t taskId, ost::Serializable& record) override;
    ost::error_t SetTaskInfo(std::uint32_t taskId, const ost::Serializable& record) override;
    ost::error_t AskAction(std::uint32_t task, ost::ActionId id, ost::Serializable* record) override;
    ost::error_t RegisterClient(ost::Object& client) override;
    ost::error_t UnregisterClient(ost::Object& client) override;
    ost::error_t StartDelayedServices() override;
    ost::error_t StartDelayedTasks() override;
    ost::error_t TaskManagerCall() override { return ost::sOk; }
    ost::ITaskScheduler* GetService(std::string_view name) override;
    void ReleaseService(ost::ITaskScheduler*) override {}
    ost::error_t FlushSettings() override;

private:
    struct Run;
    using RunPtr = std::shared_ptr<Run>;

    // The store
    bool Load(std::string_view content);
    ost::error_t Store(Profiles& profiles);  // needs `saving_`
    // Tries `change` on a copy, and stores the copy if `storeNow`. Changes the profiles only if both succeed.
    ost::error_t Commit(const std::function<ost::error_t(Profiles&)>& change, bool storeNow = true);
    Profiles CopyProfiles();

    // Profiles
    void Customize(const std::string& name, ost::Serializable& record, std::int32_t level);
    void CustomizeOne(const std::string& name, ost::Serializable& settings, std::int32_t level,
                      ost::CustomizeReason reason);
    // Lets the module customize a profile that a client turns on or off. Returns the configuration if it
    // changed.
    std::optional<ost::cCfg> CustomizeSwitch(const ost::cProfile& switched);
    void ProfileChanged(const ost::cProfile& before, const ost::cProfile& after);
    bool TakeProductSettings();  // true if they have changed
    void StoreProductSettings();
    void SendProfile(ost::MessageId id, ost::cProfile profile);
    void Arm(const std::string& name);
    std::shared_ptr<ost::IProductLogic> logic();

    // Tasks
    ost::error_t Start(const std::string& name, bool scheduled, ost::Object* client);
    ost::error_t Stop(const std::string& name, std::uint32_t wait, bool asFailed = false);
    ost::error_t Request(const std::string& name, ost::TaskRequest request, ost::Object* client,
                         std::uint32_t wait);
    ost::error_t Allow(const ost::cProfile& task, bool scheduled, ost::Object* client);
    void Begin(const RunPtr& run);
    void SetState(const Run& run, ost::TaskState state);
    void End(const RunPtr& run, ost::error_t result);
    RunPtr FindRun(const std::function<bool(const Run&)>& matches);  // needs the lock
    void JoinFinished();
    std::string NameOf(std::uint32_t taskId);  // empty if it isn't running

    // Time
    static std::uint32_t ScheduleId(std::string_view profile) { return ost::HashName(profile); }
    ost::DateTime EndOfPause(const std::string& name);  // needs the lock
    Alarm::Delay Tick();
    void Fire(const Schedules::Key& key);
    void Later(std::uint32_t seconds, std::function<void()> action);
    void StoreWithin(std::uint32_t seconds);
    static constexpr std::uint32_t kPauseAfterFailure = 60;  // seconds until the next attempt

    const tuva::string16_t store_;
    std::mutex saving_;          // prevents an older state from replacing a newer one
    ost::Blob stored_;           // the file's content; guarded by `saving_`
    PasswordCopy passwordCopy_;  // guarded by `saving_`
    std::mutex arming_;          // prevents an older plan from replacing a newer one
    std::mutex mutex_;
    Profiles profiles_;
    std::shared_ptr<ost::IProductLogic> logic_;
    std::future<void> logicReleased_;  // ready when no thread uses the logic
    std::map<std::string, std::shared_ptr<TaskRunner>> runners_;
    std::vector<RunPtr> runs_;
    std::condition_variable runRemoved_;
    std::vector<std::thread> finished_;
    std::uint32_t lastTask_ = 0;
    std::uint64_t settingsAsked_ = 0, settingsTaken_ = 0;  // requests for the module's settings
    std::map<std::string, ost::DateTime> lastAttempts_;    // scheduled starts, and ends of runs
    std::map<std::string, std::uint64_t> plans_;           // how often each schedule was planned
    std::set<ost::Object*> clients_;
    std::set<ost::MessageClass> dropped_;
    // Times are milliseconds of the machine's uptime, which can't be set back.
    static constexpr std::uint64_t kNotWanted = ~0ull;
    std::multimap<std::uint64_t, std::function<void()>> later_;
    std::uint64_t storeAt_ = kNotWanted;
    const ost::DateTime serviceStart_;
    std::atomic<bool> online_ = true, moduleSchedules_ = false;
    std::atomic<bool> started_ = false, stopping_ = false, delayedTasksStarted_ = false;
    Schedules schedules_;
    ost::ObjectPtr listener_;
    Alarm alarm_;
};

}  // namespace host
