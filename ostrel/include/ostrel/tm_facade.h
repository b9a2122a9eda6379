// The task manager's interface for clients, with one facade for each. Records are passed as blobs. An empty
// blob means that there is no record.
#pragma once

#include "ostrel/blob.h"
#include "ostrel/task_manager.h"
#include "tuva/object.h"
#include "tuva/string.h"

namespace ost {

// Implemented by the client. Changes of the parameter are returned to the message's sender.
struct IOstrelMessageHandler : tuva::IObject {
    virtual tuva::result_t HandleMessage(MessageClass messageClass, MessageId id, std::int64_t sendPoint,
                                         Blob& parameter, bool& decided) = 0;
};

// Each message class has one handler, which may decide messages unless `processOnly` is set.
struct IOstrelMessageReceiver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x663D2118};
    // For messages to the client itself
    virtual tuva::result_t RegisterMessageHandler(bool processOnly, MessageClass messageClass,
                                                  IOstrelMessageHandler* handler) = 0;
    // For messages of the task manager
    virtual tuva::result_t RegisterTmMessageHandler(bool processOnly, MessageClass messageClass,
                                                    IOstrelMessageHandler* handler) = 0;
    virtual tuva::result_t RegisterMessageHandlerFor(bool processOnly, MessageClass messageClass,
                                                     Object* source, std::uint32_t reserved,
                                                     IOstrelMessageHandler* handler) = 0;
    virtual tuva::result_t UnregisterMessageHandler(MessageClass messageClass,
                                                    IOstrelMessageHandler* handler) = 0;
    virtual tuva::result_t GetObjectProperty(Object* object, std::uint32_t context, std::uint32_t& value) = 0;
};

struct TmMessageSubscription {
    bool processOnly;
    MessageClass messageClass;
};

// The `Can...` functions only check whether the client may perform the operation.
struct IOstrelTmFacade : IOstrelMessageReceiver {
    using Extends = IOstrelMessageReceiver;
    static constexpr tuva::InterfaceId kIid{0xAC94C1A7};

    // Registers all subscriptions or, on failure, none
    virtual tuva::result_t RegisterTmMessageHandlers(std::span<const TmMessageSubscription> subscriptions,
                                                     IOstrelMessageHandler* handler) = 0;
    virtual tuva::result_t UnregisterTmMessageHandlers(std::span<const TmMessageSubscription> subscriptions,
                                                       IOstrelMessageHandler* handler) = 0;
    virtual tuva::result_t RegisterClient() = 0;
    // Reports that the client stops normally, so that it isn't restarted.
    virtual tuva::result_t UnregisterClient() = 0;

    virtual tuva::result_t GetProfileInfo(std::string_view profile, Blob& info) = 0;
    virtual tuva::result_t CanGetProfileInfo(std::string_view profile) = 0;
    virtual tuva::result_t SetProfileInfo(std::string_view profile, const Blob& info,
                                          std::uint32_t delay) = 0;
    virtual tuva::result_t CanSetProfileInfo(std::string_view profile, const Blob& info,
                                             std::uint32_t delay) = 0;
    virtual tuva::result_t QueryProfileFlag(std::string_view profile, bool& enabled) = 0;
    virtual tuva::result_t EnableProfile(std::string_view profile, bool enabled, bool recursive) = 0;
    virtual tuva::result_t CanEnableProfile(std::string_view profile, bool enabled, bool recursive) = 0;
    virtual tuva::result_t DeleteProfile(std::string_view profile) = 0;
    // Takes a cProfile with the new name from the blob, and returns the new profile in it.
    virtual tuva::result_t CloneProfile(std::string_view profile, std::uint32_t flags, Blob& clone) = 0;
    virtual tuva::result_t CanCloneProfile(std::string_view profile, std::uint32_t flags,
                                           const Blob& clone) = 0;

    virtual tuva::result_t SetProfileState(std::string_view profile, TaskRequest request, std::uint32_t delay,
                                           std::uint32_t wait) = 0;
    virtual tuva::result_t CanSetProfileState(std::string_view profile, TaskRequest request,
                                              std::uint32_t delay) = 0;
    virtual tuva::result_t SetProfileStateAsync(std::string_view profile, TaskRequest request,
                                                std::uint32_t delay) = 0;
    virtual tuva::result_t ExchangeProfileObject(std::string_view profile, std::int32_t level, bool flag,
                                                 Blob& object) = 0;
    virtual tuva::result_t OpenTask(std::uint32_t first, std::string_view profile, std::uint32_t third) = 0;
    virtual tuva::result_t ReleaseTask(std::uint32_t taskId) = 0;
    virtual tuva::result_t SetTaskState(std::uint32_t taskId, TaskRequest request, std::uint32_t third) = 0;
    virtual tuva::result_t GetTaskState(std::uint32_t taskId, TaskState& state) = 0;
    virtual tuva::result_t GetTaskInfo(std::uint32_t taskId, Blob& info) = 0;
    virtual tuva::result_t SetTaskInfo(std::uint32_t taskId, const Blob& info) = 0;

    virtual tuva::result_t AskAction(std::uint32_t task, ActionId id, Blob& record) = 0;
    virtual tuva::result_t SysSendMessage(MessageClass messageClass, MessageId id, Blob& parameter) = 0;
    virtual tuva::result_t ExpandPathString(tuva::string16_t& text) = 0;
    virtual tuva::result_t TaskManagerCall() = 0;
    virtual tuva::result_t GetServiceProcessId(std::uint32_t& processId) = 0;
    virtual tuva::result_t Exit() = 0;
};

// --- Factories ----------------------------------------------------------------------------------------

// For the user interface whose remote call runs on this thread.
struct IOstrelTmRemoteUiFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x07F616C9};
    virtual tuva::result_t CreateTmFacade(tuva::InterfacePtr<IOstrelTmFacade>& facade) = 0;
};
// For a process of the user interface. A session can have only one.
struct IOstrelTmUiFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7D3D1FEB};
    virtual tuva::result_t CreateTmFacade(std::uint32_t processId,
                                          tuva::InterfacePtr<IOstrelTmFacade>& facade) = 0;
};
struct TmClientOptions {
    std::uint32_t reserved1 = 0;
    std::uint32_t reserved2 = 0;
    bool trusted = false;
};
struct IOstrelTmClientFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0EF191F5};
    virtual tuva::result_t CreateTmFacade(std::uint32_t processId, const TmClientOptions& options,
                                          tuva::InterfacePtr<IOstrelTmFacade>& facade) = 0;
};
// For the service's own process.
struct IOstrelTmShellExFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEC6C3A30};
    virtual tuva::result_t CreateTmFacade(tuva::InterfacePtr<IOstrelTmFacade>& facade) = 0;
};
struct IOstrelMessageReceiverFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEBB6F7B7};
    virtual tuva::result_t CreateMessageReceiver(tuva::InterfacePtr<IOstrelMessageReceiver>& receiver) = 0;
};

// --- Security checks for clients ----------------------------------------------------------------------

// Checks these calls of user interfaces, and refuses them with 1 or a failure. Without it, they are allowed.
struct IOstrelTmFacadeSecurityController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE4F86DBE};
    virtual tuva::result_t IsSetProfileInfoApproved(std::string_view profile, const Serializable& info) = 0;
    virtual tuva::result_t IsGetProfileInfoApproved(std::string_view profile, const Serializable& info) = 0;
    virtual tuva::result_t IsCloneProfileApproved(std::string_view profile) = 0;
    virtual tuva::result_t IsDeleteProfileApproved(std::string_view profile) = 0;
    virtual tuva::result_t IsSetProfileStateApproved(std::string_view profile, TaskRequest request) = 0;
    virtual tuva::result_t IsExitApproved() = 0;
};
// The same for other processes, except trusted ones.
struct IOstrelTmProcessSecurityController : IOstrelTmFacadeSecurityController {
    static constexpr tuva::InterfaceId kIid{0x606CE854};
};

}  // namespace ost
