// Services of the host that lend the older framework's objects.
#pragma once

#include "ostrel/root.h"
#include "ostrel/task_manager.h"
#include "tuva/object.h"

namespace ost {

struct IOstrelRootProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEF9425BB};
    virtual tuva::result_t GetRoot(Root*& root) = 0;
};

struct IOstrelTaskManagerProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4B789BEE};
    virtual tuva::result_t GetTaskManager(ITaskManager*& taskManager) = 0;
};

}  // namespace ost
