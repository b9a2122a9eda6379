// The host's services for the older framework.
#pragma once

#include "ostrel/root.h"
#include "ostrel/task_manager.h"
#include "tuva/service_locator.h"

namespace huxwend_common::authentication {
struct IAuthenticationToken;
}

namespace ost {

struct cTaskRunAs;
struct cTaskSchedule;

// The providers keep ownership of the returned objects.
struct IOstrelRootProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEF9425BB};
    virtual tuva::result_t GetRoot(Root*& root) = 0;
};
struct IOstrelTaskManagerProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4B789BEE};
    virtual tuva::result_t GetTaskManager(ITaskManager*& taskManager) = 0;
};

// Throws if the host has no task manager.
ITaskManager& GetTaskManager(tuva::IServiceLocator& locator);

// The module's schedules fire only between start and stop. Those that became due earlier fire at the start.
struct IFrameworkScheduler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1DAA4E9A};
    virtual tuva::result_t Start() = 0;
    virtual tuva::result_t Stop() = 0;
};

inline constexpr tuva::result_t eUnknownTask = tuva::Result(0xA6410005);

// Tasks that run on demand. Unknown names return 0xA6410005.
struct IOnDemandTaskManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6E3B94EB};
    virtual tuva::result_t GetTaskId(std::string_view name, std::uint32_t& taskId) = 0;
    virtual tuva::result_t GetTaskConfig(std::string_view name, Serializable& settings) = 0;
    // Null leaves that part unchanged.
    virtual tuva::result_t ApplyTaskConfig(std::string_view name, const cTaskSchedule* schedule,
                                           const cTaskRunAs* credentials) = 0;
};

// --- Optional services for clients in other processes ---------------------------------------------------

enum class FilteredClients : std::uint32_t { None = 0, Processes = 1, UserInterfaces = 2 };
struct IOstrelMessageFilter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x25574B87};
    // If this doesn't return 0, these clients don't receive the message.
    virtual tuva::result_t FilterMessage(MessageClass messageClass, MessageId id,
                                         FilteredClients clients) = 0;
};

struct IRemoteCallState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD73AB69B};
    // The session of a caller on another machine. Returns 1 if this thread serves no such call.
    virtual tuva::result_t GetSessionId(std::uint32_t& session) = 0;
    // The Windows session for which the call is made, if known.
    virtual tuva::result_t GetCallContextSessionId(std::uint32_t& session) = 0;
};
// Implemented by the same object.
struct ICallerSecurityContextSource : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x05B7B2AD};
    // Returns 0 only if there is a token.
    virtual tuva::result_t GetCallerToken(
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationToken>& token) = 0;
};

// Can read and change the records that a user interface exchanges through GetProfileInfo, SetProfileInfo, and
// CloneProfile.
struct IOstrelUiProfileHook : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBFA0972C};
    virtual tuva::result_t OnProfileToUi(std::string_view profile, Serializable& node) = 0;
    virtual tuva::result_t OnProfileFromUi(std::string_view profile, Serializable& node) = 0;
};

}  // namespace ost
