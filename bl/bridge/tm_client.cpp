#include "tm_client.h"

#include <optional>

#include "bl/core/product_info.h"
#include "bl/notifications/task_saving.h"
#include "ostrel/records/profile.h"
#include "ostrel/root.h"
#include "tuva/text.h"
#include "tuva/windows/thread_priority.h"
#include "tuva/windows/token.h"
#include "winapi/processes.h"

namespace bl::bridge {

using namespace ost;
using ost::error_t;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::result_t;

namespace {

constexpr int kBelowNormal = -1;

// Flags of CloneProfile
constexpr std::uint32_t kApplyConfig = 0x80000000;
constexpr std::uint32_t kStoreAtOnce = 0x40000000;

result_t ConvertTmResult(error_t error) {
    constexpr std::uint32_t kFirstInternal = 0x80000240, kLastInternal = 0x80000243;
    if (Code(error) >= kFirstInternal && Code(error) <= kLastInternal) return tuva::eUnspecifiedError;
    const result_t result = OstrelErrorToTuvaResult(error);
    return (Code(result) & 0x7FFF0000) == 0x00020000 ? tuva::eUnspecifiedError : result;
}

// Returns null for an empty blob, and throws for an invalid one.
SerializablePtr ReadOptional(const Blob& blob) {
    SerializablePtr record;
    if (blob.empty()) return record;
    GetFromBlob(blob, record);
    if (!record) throw tuva::InvalidArgumentException();
    return record;
}

SerializablePtr Read(const Blob& blob) {
    SerializablePtr record = ReadOptional(blob);
    if (!record) throw tuva::InvalidArgumentException();
    return record;
}

// If "FastUpdate" is 0, lowers the thread's priority while it starts an update.
class UpdaterPriority {
public:
    UpdaterPriority(std::string_view profile, TaskRequest request = TaskRequest::Start) {
        if (profile == "Updater" && request == TaskRequest::Start && IsSlow()) scope_.emplace(kBelowNormal);
    }

private:
    static bool IsSlow() { return product_info::GetProductInfo().GetUInt32(u"FastUpdate", 1) == 0; }

    std::optional<tuva::windows::ThreadPriorityScope> scope_;
};

ObjectClass ClassOf(client_type type) {
    return type == client_type::Ui ? kUiReceiverClass : kReceiverClass;
}

// With these messages, a client could stop the product without any check, fire schedules, or fake the end of
// a task.
bool IsSentOnlyByHost(MessageClass messageClass) {
    using enum MessageClass;
    return messageClass == Core || messageClass == Schedules || messageClass == Profiles;
}

void CopyMembers(cCfg& to, const cCfg& from, std::uint32_t members) {
    if (members & kSettingsMember) to.settings = from.settings;
    if (members & kScheduleMember) {
        to.schedule = from.schedule;
        to.scheduleExtra = from.scheduleExtra;
    }
    if (members & kRunAsMember) to.runAs = from.runAs;
    if (members & kOptionsMember) to.options = from.options;
    if (members & kNotesMember) to.notes = from.notes;
    to.overrideMask |= members;
}

}  // namespace

RemoteOstrelClient::RemoteOstrelClient(tuva::IServiceLocator& locator, client_type type,
                                       std::uint32_t processId, std::uint64_t session, UiClients& clients,
                                       tuva::InterfacePtr<tuva::IObject> owner)
    : MessageReceiver(locator, ClassOf(type),
                      type == client_type::Ui ? FilteredClients::UserInterfaces : FilteredClients::Processes),
      type_(type),
      processId_(processId),
      session_(session),
      clients_(clients),
      owner_(std::move(owner)) {
    TUVA_TRACE(tracer(), 700) << "Initialize client, pid: " << processId;
    TUVA_TRACE(tracer(), 700) << "Creating client object for pid: " << processId
                              << ", type: " << static_cast<std::uint32_t>(type) << ", session: " << session;
    const auto set = [this](PropertyId id, Property value) {
        tuva::Check(OstrelErrorToTuvaResult(client().SetProperty(id, value)));
    };
    set(PropertyId::ProcessId, processId);
    set(PropertyId::ClientType, std::uint64_t{static_cast<std::uint32_t>(type)});
    set(PropertyId::SessionId, session);
    receiver_.AttachClientObject();
}

RemoteOstrelClient::~RemoteOstrelClient() {
    TUVA_TRACE(tracer(), 700) << "Destroy client, pid: " << processId_;
    std::ignore = tm().UnregisterClient(client());
    clients_.ClientDisconnected(processId_, session_, true);
}

template <class Action>
result_t RemoteOstrelClient::Call(Action action) {
    return tuva::Guarded(tracer(), [&] {
        if constexpr (std::is_same_v<std::invoke_result_t<Action>, error_t>) {
            return ConvertTmResult(action());
        } else {
            return action();
        }
    });
}

template <class... Parameters, class... Arguments>
void RemoteOstrelClient::RequireApproval(
    result_t (IOstrelTmFacadeSecurityController::*question)(Parameters...), Arguments&&... arguments) {
    if (!IsChecked()) return;
    const tuva::InterfaceId iid = type_ == client_type::Ui ? IOstrelTmFacadeSecurityController::kIid
                                                           : IOstrelTmProcessSecurityController::kIid;
    tuva::InterfacePtr<IOstrelTmFacadeSecurityController> controller;
    const result_t found = receiver_.locator().GetInterface(iid, 0, controller.PutVoid());
    if (found == tuva::eInterfaceNotSupported) {
        TUVA_TRACE(tracer(), 800) << "approved because IOstrelTmFacadeSecurityController not implemented";
        return;
    }
    tuva::Check(found);
    const result_t answer = (controller.get()->*question)(std::forward<Arguments>(arguments)...);
    tuva::Check(answer);
    if (answer != tuva::sOk) throw tuva::CheckResultFailedException(tuva::eProhibited);
}

// --- Registration -------------------------------------------------------------------------------------

result_t RemoteOstrelClient::RegisterTmMessageHandlers(std::span<const TmMessageSubscription> subscriptions,
                                                       IOstrelMessageHandler* handler) {
    return Call([&] { return receiver_.RegisterHandlers(subscriptions, handler, &tm()); });
}

result_t RemoteOstrelClient::UnregisterTmMessageHandlers(std::span<const TmMessageSubscription> subscriptions,
                                                         IOstrelMessageHandler* handler) {
    return Call([&] { return receiver_.UnregisterHandlers(subscriptions, handler); });
}

result_t RemoteOstrelClient::RegisterClient() {
    TUVA_TRACE(tracer(), 700) << "Register client, client pid: " << processId_;
    return Call([&] { return OstrelErrorToTuvaResult(tm().RegisterClient(client())); });
}

result_t RemoteOstrelClient::UnregisterClient() {
    TUVA_TRACE(tracer(), 700) << "Unregister client, client pid: " << processId_;
    return Call([&] {
        clients_.ClientDisconnected(processId_, session_, false);
        return tuva::sOk;
    });
}

// --- Profiles -----------------------------------------------------------------------------------------

result_t RemoteOstrelClient::GetProfileInfo(std::string_view profile, Blob& info) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "GetProfileInfo: " << profile;
        const SerializablePtr record = Read(info);
        const result_t result = ConvertTmResult(tm().GetProfileInfo(profile, *record));
        if (Failed(result)) return result;
        RequireApproval(&IOstrelTmFacadeSecurityController::IsGetProfileInfoApproved, profile, *record);
        ConvertProfileToUi(receiver_.locator(), type_, profile, *record);
        PutToBlob(*record, info);
        return tuva::sOk;
    });
}

result_t RemoteOstrelClient::SetProfileInfo(std::string_view profile, const Blob& info, std::uint32_t delay) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "SetProfileInfo: " << profile;
        const SerializablePtr record = Read(info);
        ConvertProfileFromUi(receiver_.locator(), type_, profile, *record);
        RequireApproval(&IOstrelTmFacadeSecurityController::IsSetProfileInfoApproved, profile, *record);
        return SetProfile(profile, *record, delay);
    });
}

// If `profile` is empty, sets each profile of a list.
error_t RemoteOstrelClient::SetProfile(std::string_view profile, const Serializable& record,
                                       std::uint32_t delay) {
    TUVA_TRACE(tracer(), 700) << "SetProfileInfoImpl: " << profile;
    if (profile.empty()) {
        if (const auto* const configs = Cast<cCfgEx>(&record)) return SetProfiles(configs->children, delay);
        if (const auto* const profiles = Cast<cProfileEx>(&record))
            return SetProfiles(profiles->children, delay);
    }
    return tm().SetProfileInfo(profile, record, &client(), delay);
}

template <class Profiles>
error_t RemoteOstrelClient::SetProfiles(const Profiles& profiles, std::uint32_t delay) {
    for (const auto& profile : profiles) {
        const error_t error = tm().SetProfileInfo(ToUtf8(profile.name), profile, &client(), delay);
        if (Failed(TUVA_TRY(tracer(), ConvertTmResult(error)))) return error;
    }
    return sOk;
}

result_t RemoteOstrelClient::QueryProfileFlag(std::string_view profile, bool& enabled) {
    return Call([&] { return tm().QueryProfileFlag(profile, enabled); });
}

result_t RemoteOstrelClient::EnableProfile(std::string_view profile, bool enabled, bool recursive) {
    return Call([&] { return tm().EnableProfile(profile, enabled, recursive, &client()); });
}

result_t RemoteOstrelClient::DeleteProfile(std::string_view profile) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "DeleteProfile: " << profile;
        RequireApproval(&IOstrelTmFacadeSecurityController::IsDeleteProfileApproved, profile);
        return tm().DeleteProfile(profile, &client());
    });
}

result_t RemoteOstrelClient::CloneProfile(std::string_view profile, std::uint32_t flags, Blob& blob) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "CloneProfile: " << profile;
        const SerializablePtr record = Read(blob);
        cProfile* const clone = record.As<cProfile>();
        if (!clone)
            return tuva::TraceFailure(tracer(), tuva::eInvalidArgument,
                                      "serializable->isBasedOn(cProfile::eIID)");
        RequireApproval(&IOstrelTmFacadeSecurityController::IsCloneProfileApproved, profile);
        ConvertProfileFromUi(receiver_.locator(), type_, profile, *clone);
        cCfg config = clone->cfg;
        config.overrideMask &= kAllConfigMembers;  // store only what the returned clone shows
        tuva::Check(ConvertTmResult(
            tm().CloneProfile(profile, *clone, flags & ~(kApplyConfig | kStoreAtOnce), &client())));

        result_t result = tuva::sOk;
        if ((flags & kApplyConfig) && config.overrideMask)
            result = ApplyConfig(*clone, config,
                                 flags & kStoreAtOnce ? ITaskManager::kStoreNow : ITaskManager::kStoreLater);
        ConvertProfileToUi(receiver_.locator(), type_, profile, *clone);
        TUVA_TRACE(tracer(), 700) << "CloneProfile: new profile = " << clone->name << ", rc = " << result;
        PutToBlob(*clone, blob);
        return result;
    });
}

result_t RemoteOstrelClient::ApplyConfig(cProfile& clone, const cCfg& config, std::uint32_t delay) {
    const std::string name = ToUtf8(clone.name);
    const result_t result = ConvertTmResult(tm().SetProfileInfo(name, config, &client(), delay));
    if (Failed(result)) {
        std::ignore = tm().DeleteProfile(name, &client());
    } else {
        CopyMembers(clone.cfg, config, config.overrideMask);
    }
    return result;
}

result_t RemoteOstrelClient::ExchangeProfileObject(std::string_view profile, std::int32_t level, bool flag,
                                                   Blob& object) {
    return Call([&] {
        const SerializablePtr record = Read(object);
        const error_t error = tm().ExchangeProfileObject(profile, level, flag, *record);
        PutToBlob(*record, object);
        return error;
    });
}

// --- Tasks --------------------------------------------------------------------------------------------

result_t RemoteOstrelClient::SetProfileState(std::string_view profile, TaskRequest request,
                                             std::uint32_t delay, std::uint32_t wait) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "SetProfileState: " << profile << ": "
                                  << static_cast<std::uint32_t>(request);
        RequireApproval(&IOstrelTmFacadeSecurityController::IsSetProfileStateApproved, profile, request);
        const UpdaterPriority priority(profile, request);
        return tm().SetProfileState(profile, request, &client(), delay, wait);
    });
}

result_t RemoteOstrelClient::SetProfileStateAsync(std::string_view profile, TaskRequest request,
                                                  std::uint32_t delay) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "SetProfileStateAsync: " << profile << ": "
                                  << static_cast<std::uint32_t>(request);
        RequireApproval(&IOstrelTmFacadeSecurityController::IsSetProfileStateApproved, profile, request);
        return tm().SetProfileState(profile, request, &client(), delay, 0);
    });
}

result_t RemoteOstrelClient::OpenTask(std::uint32_t first, std::string_view profile, std::uint32_t third) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "OpenTask: " << profile;
        const UpdaterPriority priority(profile);
        return tm().OpenTask(first, profile, third, &client());
    });
}

result_t RemoteOstrelClient::ReleaseTask(std::uint32_t taskId) {
    return Call([&] { return tm().ReleaseTask(taskId); });
}

result_t RemoteOstrelClient::SetTaskState(std::uint32_t taskId, TaskRequest request, std::uint32_t third) {
    return Call([&] {
        cProfileBase task;
        std::ignore = tm().GetTaskInfo(taskId, task);
        const std::string profile = ToUtf8(task.name);
        TUVA_TRACE(tracer(), 700) << "SetTaskState: " << profile << ": "
                                  << static_cast<std::uint32_t>(request);
        const UpdaterPriority priority(profile, request);
        return tm().SetTaskState(taskId, request, &client(), third);
    });
}

result_t RemoteOstrelClient::GetTaskState(std::uint32_t taskId, TaskState& state) {
    return Call([&] { return tm().GetTaskState(taskId, state); });
}

result_t RemoteOstrelClient::GetTaskInfo(std::uint32_t taskId, Blob& info) {
    return Call([&] {
        const SerializablePtr record = Read(info);
        const error_t error = tm().GetTaskInfo(taskId, *record);
        PutToBlob(*record, info);
        return error;
    });
}

result_t RemoteOstrelClient::SetTaskInfo(std::uint32_t taskId, const Blob& info) {
    return Call([&] { return tm().SetTaskInfo(taskId, *Read(info)); });
}

// --- Questions, messages, and other calls -------------------------------------------------------------

result_t RemoteOstrelClient::AskAction(std::uint32_t task, ActionId id, Blob& record) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "AskAction: " << task << ": " << static_cast<std::uint32_t>(id) << ", "
                                  << record.size();
        const SerializablePtr question = ReadOptional(record);
        const error_t error = tm().AskAction(task, id, question.get());
        if (question) PutToBlob(*question, record);
        return error;
    });
}

result_t RemoteOstrelClient::SysSendMessage(MessageClass messageClass, MessageId id, Blob& parameter) {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "SysSendMessage: " << static_cast<std::uint32_t>(messageClass) << ": "
                                  << static_cast<std::uint32_t>(id) << ", " << parameter.size();
        if (IsChecked() && IsSentOnlyByHost(messageClass)) return eProhibited;
        const SerializablePtr record = ReadOptional(parameter);
        MessageData data;
        if (record) data = record.get();
        const error_t error = tm().SendMessage(messageClass, id, nullptr, data);
        if (record) PutToBlob(*record, parameter);
        return error;
    });
}

result_t RemoteOstrelClient::ExpandPathString(tuva::string16_t& text) {
    return Call([&] {
        Root* const root = GetRoot();
        std::u16string expanded(text);
        const error_t error = root ? root->ExpandPath(expanded) : eNotReady;
        if (Succeeded(error)) text = expanded;
        return error;
    });
}

result_t RemoteOstrelClient::TaskManagerCall() {
    return Call([&] { return tm().TaskManagerCall(); });
}

result_t RemoteOstrelClient::GetServiceProcessId(std::uint32_t& processId) {
    processId = winapi::GetCurrentProcessId();
    return tuva::sOk;
}

result_t RemoteOstrelClient::Exit() {
    return Call([&] {
        TUVA_TRACE(tracer(), 700) << "Exit";
        RequireApproval(&IOstrelTmFacadeSecurityController::IsExitApproved);
        const auto exit = tuva::Get<product_platform::IExit>(receiver_.locator());
        const tuva::windows::RevertToSelfScope asService;
        const product_platform::ExitRequest request{product_platform::ExitReason::AskedByUi};
        return exit->Exit(&request);
    });
}

}  // namespace bl::bridge
