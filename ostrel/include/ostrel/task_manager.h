// The host's task manager, which handles profiles with their settings, tasks, schedules, and questions.
#pragma once

#include "ostrel/object.h"
#include "ostrel/task_state.h"

namespace ost {

struct cProfile;
struct ScheduleParameters;
struct ScheduleSettings;

// Requests to a task. The low byte determines the action.
enum class TaskRequest : std::uint32_t {
    Start = 1,
    Restart = 2,
    Stop = 4,
    StartForUser = 0x101,
    StartByProduct = 0x501,
};

enum class ActionId : std::uint32_t {
    // Questions about a task
    ScheduledStart = 0x160D00,
    StartTask = 0x160D02,
    RestartTask = 0x160D03,
    SleepingMode = 0x160D04,
    ContinueTask = 0x160D05,
    StartService = 0x160D06,
};

enum class CustomizeReason : std::uint32_t {
    Run = 1,             // a copy of the settings that a task gets, at its start or while it runs
    Schedule = 2,        // a cTaskSchedule, before it is stored or the next run is planned
    SettingsChange = 3,  // before storing: new settings, or the cCfg of a profile turned on or off
    Named = 4,
    Profile = 7,  // a whole profile, before it is stored
};

// The low 32 bits are the session. All ones means every session.
using GuiId = std::uint64_t;
inline constexpr GuiId kAllGuis = ~GuiId{0};
inline constexpr GuiId kChooseGui = ~GuiId{1};  // the product logic may choose one

// Schedules are identified by message class and ID. Unknown ones return 0x800000C5.
class ITaskScheduler {
public:
    // If `settings` is null, only checks whether the schedule exists.
    virtual error_t Get(MessageClass messageClass, std::uint32_t id, ScheduleSettings* settings) = 0;
    virtual error_t GetParameters(MessageClass messageClass, std::uint32_t id,
                                  ScheduleParameters& parameters) = 0;
    // Replaces a schedule with the same key. If `name` is null, keeps the name in `settings`.
    virtual error_t Set(MessageClass messageClass, std::uint32_t id, const ScheduleSettings& settings,
                        const ScheduleParameters* parameters = nullptr, const char16_t* name = nullptr) = 0;
    virtual error_t Delete(MessageClass messageClass, std::uint32_t id) = 0;
    // Returns the schedule after the given key, and updates the key. Start with (0, 0).
    virtual error_t Next(MessageClass& messageClass, std::uint32_t& id, ScheduleSettings& settings) = 0;

    virtual void SetEnabled(bool enabled) = 0;
    virtual std::uint32_t GetFrequency() = 0;  // milliseconds
    virtual void SetFrequency(std::uint32_t milliseconds) = 0;

protected:
    ~ITaskScheduler() = default;
};

// Profiles are identified by UTF-8 names, compared without case. Unknown ones return 0x800000C5. `client` is
// the caller's object, or null.
class ITaskManager : public Object {
public:
    // Delays for storing changed settings; kStoreLater waits for the next flush. Other values are seconds.
    static constexpr std::uint32_t kStoreNow = 0;
    static constexpr std::uint32_t kStoreLater = ~0u;

    // Continues the product's start, which the init mode interrupted (bl/core/init_mode.h).
    virtual error_t Initialize(std::uint32_t flags) = 0;

    // The record's type selects the data: the profile, its configuration, its schedule, or its settings.
    virtual error_t GetProfileInfo(std::string_view name, Serializable& record) = 0;
    virtual error_t SetProfileInfo(std::string_view name, const Serializable& record, Object* client,
                                   std::uint32_t delay) = 0;
    virtual error_t EnableProfile(std::string_view name, bool enabled, bool recursive, Object* client) = 0;
    virtual error_t QueryProfileFlag(std::string_view name, bool& enabled) = 0;
    virtual error_t DeleteProfile(std::string_view name, Object* client) = 0;
    // Takes the new name from `profile`, and returns the new profile in it.
    virtual error_t CloneProfile(std::string_view parent, cProfile& profile, std::uint32_t flags,
                                 Object* client) = 0;
    // Fills the record with default settings. This host has one set for all levels.
    virtual error_t ExchangeProfileObject(std::string_view name, std::int32_t level, bool flag,
                                          Serializable& record) = 0;

    // Carries out the request after `delay` seconds, or immediately for 0 and 0xFFFFFFFF. An immediate stop
    // waits up to `wait` milliseconds.
    virtual error_t SetProfileState(std::string_view name, TaskRequest request, Object* client,
                                    std::uint32_t delay, std::uint32_t wait) = 0;
    virtual error_t OpenTask(std::uint32_t first, std::string_view name, std::uint32_t third,
                             Object* client) = 0;
    virtual error_t ReleaseTask(std::uint32_t taskId) = 0;
    virtual error_t GetTaskState(std::uint32_t taskId, TaskState& state) = 0;
    virtual error_t SetTaskState(std::uint32_t taskId, TaskRequest request, Object* client,
                                 std::uint32_t third) = 0;
    virtual error_t GetTaskInfo(std::uint32_t taskId, Serializable& record) = 0;
    virtual error_t SetTaskInfo(std::uint32_t taskId, const Serializable& record) = 0;

    // Returns sDecided if the product logic or a client answered in the record, or else a failure.
    virtual error_t AskAction(std::uint32_t task, ActionId id, Serializable* record) = 0;

    virtual error_t RegisterClient(Object& client) = 0;
    virtual error_t UnregisterClient(Object& client) = 0;

    virtual error_t StartDelayedServices() = 0;
    virtual error_t StartDelayedTasks() = 0;
    virtual error_t TaskManagerCall() = 0;

    // Returns the service "scheduler", or null for other names. Release it with ReleaseService().
    virtual ITaskScheduler* GetService(std::string_view name) = 0;
    virtual void ReleaseService(ITaskScheduler* service) = 0;

    virtual error_t FlushSettings() = 0;

protected:
    ~ITaskManager() = default;
};

// Calls from the task manager to the product.
class IProductLogic : public ObjectBase {
public:
    using ObjectBase::ObjectBase;

    virtual error_t SetSettings(const Serializable& settings) = 0;
    virtual error_t GetSettings(Serializable& settings) = 0;
    virtual error_t CustomizeSettings(std::string_view profile, Serializable& settings, std::int32_t level,
                                      CustomizeReason reason, void* extra) = 0;
    virtual error_t QueryService(std::uint32_t a1, std::uint32_t a2, std::string_view service,
                                 void** out) = 0;
    // Without a task, the question is for the user.
    virtual error_t AskAction(const cProfile* task, ActionId id, Serializable* information, GuiId* gui,
                              std::uint32_t* waitForGui) = 0;
    virtual error_t FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3,
                                      std::uintptr_t a4, std::uintptr_t a5) = 0;
};

// Calls from the host to the module's network detection.
class INetDetectBridge : public ObjectBase {
public:
    using ObjectBase::ObjectBase;

    virtual error_t GetNetworkState() = 0;
    virtual error_t SetNetworkOption1(bool on) = 0;
    virtual error_t SetNetworkOption2(bool on) = 0;
};

}  // namespace ost
