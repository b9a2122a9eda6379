#include "root.h"

#include "task_manager.h"
#include "tuva/host/environment.h"

namespace host {

using namespace ost;
using ost::error_t;

namespace {

constexpr std::size_t kLongestPath = 0xFFFF;

constexpr RemoteApi kRemoteApi{.GetProcessId = [](Object& client, std::uint32_t& processId) {
    return GetProperty(client, PropertyId::ProcessId, processId);
}};

}  // namespace

OstrelRoot::OstrelRoot(Objects& objects, tuva::IServiceLocator& locator)
    : PermanentNode(objects, {}), locator_(locator), tracer_(tuva::TryGet<tuva::ITracer>(locator)) {}

error_t OstrelRoot::RegisterClass(const ClassRegistration& registration) {
    std::scoped_lock lock(mutex_);
    classes_.insert_or_assign(registration.objectClass, registration.creator);
    return sOk;
}

error_t OstrelRoot::CreateObject(ObjectClass objectClass, ObjectPtr& object) {
    object.reset();
    ObjectCreator creator;
    {
        std::scoped_lock lock(mutex_);
        const auto found = classes_.find(objectClass == kPlainReceiverClass ? kReceiverClass : objectClass);
        if (found == classes_.end()) return eNotFound;
        creator = found->second;
    }
    const bool belongsToTasks = objectClass == kProductLogicClass || objectClass == kNetDetectBridgeClass;
    const Objects::Levels& above = belongsToTasks && taskManager_ ? taskManager_->levels() : levels();
    object.reset(objects_.Add(above, [&](Object& self) { return creator(self, objectClass.interfaceId); }));
    return object ? sOk : eNotSupported;
}

bool OstrelRoot::IsValid(const Object* object) {
    const PlainObject* const found = objects_.Find(object);
    return found && found->IsLive();
}

void OstrelRoot::DropMessageClass(MessageClass messageClass) {
    if (taskManager_) taskManager_->DropMessageClass(messageClass);
}

error_t OstrelRoot::LoadComponent(std::string_view name, const RemoteApi*& functions) {
    if (name != "cpnOSTREL_REMOTE_API") return eNotFound;
    functions = &kRemoteApi;
    return sOk;
}

error_t OstrelRoot::ExpandPath(std::u16string& text) {
    if (text.size() > kLongestPath) return eBadRange;
    const auto environment = tuva::TryGet<tuva::IEnvironment>(locator_);
    if (!environment) return eNotHandled;
    tuva::string16_t expanded;
    const tuva::result_t result = environment->ExpandEnvironmentVars(text.c_str(), expanded);
    if (Succeeded(result)) text.assign(expanded);
    return ost_tuva::TuvaResultToOstrelError(result);
}

error_t OstrelRoot::WriteTrace(Object*, std::uint32_t level, std::string_view text) {
    TUVA_TRACE(tracer_.get(), level) << text;
    return sOk;
}

}  // namespace host
