#include "ostrel/services.h"

namespace ost {

ITaskManager& GetTaskManager(tuva::IServiceLocator& locator) {
    ITaskManager* taskManager = nullptr;
    tuva::Check(tuva::Get<IOstrelTaskManagerProvider>(locator)->GetTaskManager(taskManager));
    tuva::Check(taskManager != nullptr);
    return *taskManager;
}

}  // namespace ost
