// Services of the host around the older framework.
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

// These two lend what they give.
struct IOstrelRootProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEF9425BB};
    virtual tuva::result_t GetRoot(Root*& root) = 0;
};
struct IOstrelTaskManagerProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4B789BEE};
    virtual tuva::result_t GetTaskManager(ITaskManager*& taskManager) = 0;
};

// Throws when the host has none.
ITaskManager& GetTaskManager(tuva::IServiceLocator& locator);

// The schedules of the module fire between start and stop; what became due before fires then.
struct IFrameworkScheduler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1DAA4E9A};
    virtual tuva::result_t Start() = 0;
    virtual tuva::result_t Stop() = 0;
};

inline constexpr tuva::result_t eUnknownTask = tuva::Result(0xA6410005);

// Tasks that run on demand, by name; an unknown one gives 0xA6410005.
struct IOnDemandTaskManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6E3B94EB};
    virtual tuva::result_t GetTaskId(std::string_view name, std::uint32_t& taskId) = 0;
    virtual tuva::result_t GetTaskConfig(std::string_view name, Serializable& settings) = 0;
    // Null leaves a part as it is.
    virtual tuva::result_t ApplyTaskConfig(std::string_view name, const cTaskSchedule* schedule,
                                           const cTaskRunAs* credentials) = 0;
};

// --- Optional ones, around the clients in other processes -----------------------------------------------

enum class FilteredClients : std::uint32_t { None = 0, Processes = 1, UserInterfaces = 2 };
struct IOstrelMessageFilter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x25574B87};
    // Anything but 0: these clients don't get the message.
    virtual tuva::result_t FilterMessage(MessageClass messageClass, MessageId id,
                                         FilteredClients clients) = 0;
};

struct IRemoteCallState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD73AB69B};
    // The session of whoever calls on this thread from another machine; 1 when nobody does.
    virtual tuva::result_t GetSessionId(std::uint32_t& session) = 0;
    // The session of Windows that the call is made for, where that is known.
    virtual tuva::result_t GetCallContextSessionId(std::uint32_t& session) = 0;
};
// The same object serves this one.
struct ICallerSecurityContextSource : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x05B7B2AD};
    // Anything but 0: it has none.
    virtual tuva::result_t GetCallerToken(
        tuva::InterfacePtr<huxwend_common::authentication::IAuthenticationToken>& token) = 0;
};

// May look at every record of a profile that goes to a user interface or comes from one, and change it.
struct IOstrelUiProfileHook : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBFA0972C};
    virtual tuva::result_t OnProfileToUi(std::string_view profile, Serializable& node) = 0;
    virtual tuva::result_t OnProfileFromUi(std::string_view profile, Serializable& node) = 0;
};

}  // namespace ost
