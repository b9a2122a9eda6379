#include "host/ostrel/ostrel.h"

#include "ostrel/records/bl_settings.h"
#include "root.h"
#include "task_manager.h"

namespace host {

using namespace ost;
using ost::error_t;

struct OstrelFramework::Parts {
    explicit Parts(const OstrelOptions& options)
        : root(objects, *options.locator), taskManager(objects, root, options.store) {
        root.SetTaskManager(taskManager);
    }

    Objects objects;
    OstrelRoot root;
    TaskManager taskManager;
    ObjectPtr productLogic, netDetect;
};

OstrelFramework::OstrelFramework(const OstrelOptions& options) : parts_(std::make_unique<Parts>(options)) {}

OstrelFramework::~OstrelFramework() {
    StopProduct();
}

Root& OstrelFramework::root() {
    return parts_->root;
}
ITaskManager& OstrelFramework::taskManager() {
    return parts_->taskManager;
}

void OstrelFramework::AddRunner(std::string type, std::shared_ptr<TaskRunner> runner) {
    parts_->taskManager.AddRunner(std::move(type), std::move(runner));
}
void OstrelFramework::AddProfile(std::string_view parent, cProfileEx profile) {
    parts_->taskManager.AddProfile(parent, std::move(profile));
}
bool OstrelFramework::AwaitDue(Deadline deadline) {
    return parts_->taskManager.AwaitDue(deadline);
}
void OstrelFramework::SetOnline(bool online) {
    parts_->taskManager.SetOnline(online);
}
void OstrelFramework::EnableSchedules(bool enabled) {
    parts_->taskManager.EnableModuleSchedules(enabled);
}

error_t OstrelFramework::StartProduct(void* configuration) {
    Parts& parts = *parts_;
    if (const error_t error = parts.root.CreateObject(kProductLogicClass, parts.productLogic); Failed(error))
        return error;
    Object& object = *parts.productLogic;
    const auto logic = std::static_pointer_cast<IProductLogic>(parts.objects.Find(&object)->shared());
    parts.taskManager.SetProductLogic(logic);
    error_t error = object.SetProperty(PropertyId::ProductConfiguration, configuration);
    if (Succeeded(error)) error = object.CompleteCreation();
    if (Failed(error)) return error;

    if (Succeeded(parts.root.CreateObject(kNetDetectBridgeClass, parts.netDetect)))
        std::ignore = parts.netDetect->CompleteCreation();

    cBLSettings settings;
    error = parts.taskManager.GetProfileInfo("Product", settings);
    if (Succeeded(error)) error = logic->SetSettings(settings);
    return Failed(error) ? error : parts.taskManager.StartProduct();
}

void OstrelFramework::StopProduct() {
    Parts& parts = *parts_;
    if (parts.productLogic) {
        EnableSchedules(false);
        std::ignore = parts.taskManager.SendMessage(MessageClass::Core, kStop, nullptr, {});
        parts.taskManager.StopProduct();
        std::ignore = parts.taskManager.SendMessage(MessageClass::Core, kRelease, nullptr, {});
        parts.netDetect.reset();
        parts.taskManager.SetProductLogic(nullptr);
        parts.productLogic.reset();
    }
    std::ignore = parts.taskManager.FlushSettings();
}

}  // namespace host
