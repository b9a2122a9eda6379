/*
 * Assembles the framework and takes the product through its start and stop. StartProduct creates
 * the product logic, gives it to the task manager before its creation is completed, adds the
 * network helpers and passes the stored settings on last. StopProduct ends the tasks between the
 * stop and release messages and lets go of the helpers before the product logic. Most other
 * methods only forward to the task manager.
 */
#include "host/ostrel/ostrel.h"

#include "ostrel/network_messages.h"
#include "ostrel/records/bl_settings.h"
#include "root.h"
#include "task_manager.h"

namespace host {

using namespace ost;
using ost::error_t;

namespace {

// Tells the task manager whether the Internet is available, because schedules can wait for it.
class InternetWatch final : public ObjectBase {
public:
    InternetWatch(Object& object, TaskManager& taskManager) : ObjectBase(object), taskManager_(taskManager) {}

    error_t ObjectInitDone() override {
        // This can't move to the constructor: a receiver needs its implementation, which
        // Objects::Add sets only after the constructor has returned.
        return taskManager_.Subscribe(MessageClass::Network, false, object());
    }
    error_t OnMessage(const Message& message) override {
        if (message.id == kInternetDetected || message.id == kInternetLost)
            taskManager_.SetOnline(message.id == kInternetDetected);
        return sOk;
    }

private:
    TaskManager& taskManager_;
};

}  // namespace

struct OstrelFramework::Parts {
    explicit Parts(const OstrelOptions& options)
        : root(objects, *options.locator), taskManager(objects, root, options.store) {
        root.SetTaskManager(taskManager);
    }

    // The order of these members matters. The root and the task manager refer to `objects`, so it
    // is constructed first and destroyed last, after the pointers below have been released.
    Objects objects;
    OstrelRoot root;
    TaskManager taskManager;
    ObjectPtr productLogic, internetWatch, netDetect;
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
bool OstrelFramework::AwaitRuns(const TaskRunner& runner, Deadline deadline) {
    return parts_->taskManager.AwaitRuns(runner, deadline);
}
ost::error_t OstrelFramework::FailTask(const std::string& name) {
    return parts_->taskManager.FailTask(name);
}
void OstrelFramework::EnableSchedules(bool enabled) {
    parts_->taskManager.EnableModuleSchedules(enabled);
}

error_t OstrelFramework::StartProduct(void* configuration) {
    Parts& parts = *parts_;
    if (const error_t error = parts.root.CreateObject(kProductLogicClass, parts.productLogic); Failed(error))
        return error;
    Object& object = *parts.productLogic;
    // The cast is unchecked, so the class registered as kProductLogicClass must implement
    // IProductLogic.
    const auto logic = std::static_pointer_cast<IProductLogic>(parts.objects.Find(&object)->shared());
    parts.taskManager.SetProductLogic(logic);
    error_t error = object.SetProperty(PropertyId::ProductConfiguration, configuration);
    if (Succeeded(error)) error = object.CompleteCreation();
    // productLogic stays set after this error, so StopProduct still takes the half-started product
    // down, at the latest from the destructor.
    if (Failed(error)) return error;

    parts.internetWatch.reset(parts.objects.Add(parts.root.levels(), [&](Object& self) {
        return std::make_unique<InternetWatch>(self, parts.taskManager);
    }));
    std::ignore = parts.internetWatch->CompleteCreation();
    // Network detection is optional: the product starts even if this object can't be created.
    if (Succeeded(parts.root.CreateObject(kNetDetectBridgeClass, parts.netDetect)))
        std::ignore = parts.netDetect->CompleteCreation();

    cBLSettings settings;
    error = parts.taskManager.GetProfileInfo("Product", settings);
    if (Succeeded(error)) error = logic->SetSettings(settings);
    return Failed(error) ? error : parts.taskManager.StartProduct();
}

void OstrelFramework::StopProduct() {
    Parts& parts = *parts_;
    // Makes repeated calls harmless: when the destructor follows an explicit stop, only the
    // settings are flushed again.
    if (parts.productLogic) {
        EnableSchedules(false);
        std::ignore = parts.taskManager.SendMessage(MessageClass::Core, kStop, nullptr, {});
        parts.taskManager.StopProduct();
        std::ignore = parts.taskManager.SendMessage(MessageClass::Core, kRelease, nullptr, {});
        parts.netDetect.reset();
        parts.internetWatch.reset();
        parts.taskManager.ReleaseProductLogic();
        parts.productLogic.reset();
    }
    // Outside the condition, so that profiles changed without a started product are stored too.
    std::ignore = parts.taskManager.FlushSettings();
}

}  // namespace host
