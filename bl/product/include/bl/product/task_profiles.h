// The profiles of the older framework's task manager, as the module's own logics use them.
#pragma once

#include <functional>

#include "ostrel/blob.h"
#include "ostrel/task_manager.h"
#include "tuva/service_locator.h"

namespace bl::product {

// States of a task's last session, and what ended it.
struct TaskSessionState {
    enum State : std::uint32_t { kNone = 0, kRunning = 1, kOver = 6 };
    enum Reason : std::uint32_t { kStopped = 0, kFinished = 2, kMalfunction = 3 };

    std::uint32_t state = kNone;
    std::uint32_t reason = kStopped;
};

struct IProfileSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5AE6BC1A};
    virtual tuva::result_t OnModify(bool& enabled) = 0;
};

struct ITaskProfile : tuva::IObject {
    // 0x8000004C when the profile has no such text.
    virtual tuva::result_t GetText(std::string_view name, tuva::string16_t& text) = 0;
    virtual tuva::result_t IsEnabled(bool& enabled) = 0;
    virtual tuva::result_t GetSessionState(TaskSessionState& state) = 0;
    virtual tuva::result_t RequestState(ost::TaskRequest request) = 0;
    // Asks the callback whether the profile shall be enabled.
    virtual tuva::result_t Modify(IProfileSwitch* callback) = 0;
    // The configuration, an ost::cCfg, as bytes.
    virtual tuva::result_t GetConfig(ost::Blob& config) = 0;
    virtual tuva::result_t SetConfig(const ost::Blob& config) = 0;
};

struct ITaskManager2 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1DD70F8C};
    static constexpr std::uint32_t kServiceKey = 0x28150FCA;
    virtual tuva::result_t GetProfileNames(tuva::vector_t<tuva::string8_t>& names) = 0;
    virtual tuva::result_t GetTaskProfile(std::string_view name,
                                          tuva::InterfacePtr<ITaskProfile>& profile) = 0;
};

// Changes the settings that a profile holds. Throws when there is no such service or profile.
using SettingsModifier = std::function<tuva::result_t(ost::SerializablePtr& settings)>;
tuva::result_t ModifyProfileSettings(tuva::IServiceLocator& locator, std::string_view profile,
                                     const SettingsModifier& modify);

}  // namespace bl::product
