// The profiles of the older framework's task manager, for the module's logics.
#pragma once

#include <functional>

#include "ostrel/blob.h"
#include "ostrel/records/config.h"
#include "ostrel/task_manager.h"
#include "tuva/service_locator.h"

namespace bl::product {

struct TaskSessionState {
    enum State : std::uint32_t { kNone = 0, kRunning = 1, kOver = 6 };
    enum Reason : std::uint32_t { kStopped = 0, kFinished = 2, kMalfunction = 3 };

    std::uint32_t state = kNone;
    std::uint32_t reason = kStopped;
};

struct TaskProfileSettings {
    bool enabled = false;
    std::uint32_t level = 0;
};

// A requested change. It's made even if this object is released early.
struct IProfileOperation : tuva::IObject {
    virtual tuva::result_t Wait() = 0;
    virtual tuva::result_t GetResult() = 0;  // 0x80000063 until the change is done
};

// The next two interfaces are called later on another thread, and must not own the profile or its task
// manager.
struct IProfileSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5AE6BC1A};
    virtual tuva::result_t OnModify(bool& enabled) = 0;
};
struct ITaskSettingsProvider : tuva::IObject {
    virtual tuva::result_t GetSettings(ost::cCfg& configuration) = 0;
};

struct ITaskProfile : tuva::IObject {
    using Operation = tuva::InterfacePtr<IProfileOperation>;
    using Modifier = std::function<tuva::result_t(ost::Blob& configuration)>;  // an ost::cCfg, as bytes

    // Returns 0x8000004C if the profile has no such text.
    virtual tuva::result_t GetTextValue(std::string_view name, tuva::string16_t& text) = 0;
    virtual tuva::result_t GetSettings(TaskProfileSettings& settings) = 0;
    virtual tuva::result_t GetSessionStateInfo(TaskSessionState& state) = 0;
    virtual tuva::result_t RequestState(ost::TaskRequest request) = 0;
    // Asks the callback whether to enable the profile.
    virtual tuva::result_t ModifyAsync(IProfileSwitch* callback, Operation& operation) = 0;
    // `options` selects the members to apply: ost::ConfigMember. kSettingsMember also applies the enabled
    // state and the level.
    virtual tuva::result_t ApplySettings(std::uint32_t options, ITaskSettingsProvider* provider,
                                         Operation& operation) = 0;
    // Takes effect immediately. If `modify` fails, nothing changes.
    virtual tuva::result_t ModifyConfiguration(const Modifier& modify) = 0;
};

struct TaskDescriptor {
    tuva::string8_t taskName;
    tuva::string8_t taskType;
};

struct ITaskManager2 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1DD70F8C};
    static constexpr std::uint32_t kServiceKey = 0x28150FCA;
    // Lists the tasks of one type, or all if `type` is empty.
    virtual tuva::result_t GetTaskList(std::string_view type, tuva::vector_t<TaskDescriptor>& tasks) = 0;
    virtual tuva::result_t GetProfileNames(tuva::vector_t<tuva::string8_t>& names) = 0;
    // Returns 0x8000004C if the name is unknown.
    virtual tuva::result_t GetTaskProfile(std::string_view name,
                                          tuva::InterfacePtr<ITaskProfile>& profile) = 0;
};

// Changes the settings in a profile. Throws if the service or the profile doesn't exist.
using SettingsModifier = std::function<tuva::result_t(ost::SerializablePtr& settings)>;
tuva::result_t ModifyProfileSettings(tuva::IServiceLocator& locator, std::string_view profile,
                                     const SettingsModifier& modify);

}  // namespace bl::product
