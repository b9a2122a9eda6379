// A process of the user interface, registered with the task manager of a ScheduleTest.
#pragma once

#include "ostrel/root.h"
#include "ostrel/task_manager.h"
#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace vesp {

// Connected during its lifetime.
class GuiClient {
public:
    // Adds the process to the current machine first, because its pid becomes a property of the
    // client object.
    GuiClient(ost::ITaskManager& taskManager, std::uint32_t session)
        : pid(winapi::Machine::Current().processes().Add({.path = u"C:\\qmxui.exe", .session = session})),
          taskManager_(taskManager) {
        constexpr std::uint64_t kUserInterface = 0;
        // The chain stops at the first failure. Properties are set before CompleteCreation, and
        // registration comes last, so the task manager receives a complete client. If the check
        // throws, the destructor doesn't run, so nothing is unregistered.
        tuva::Check(Succeeded(ost::GetRoot()->CreateObject(ost::kPlainReceiverClass, client_)) &&
                    Succeeded(client_->SetProperty(ost::PropertyId::ProcessId, pid)) &&
                    Succeeded(client_->SetProperty(ost::PropertyId::ClientType, kUserInterface)) &&
                    Succeeded(client_->CompleteCreation()) &&
                    Succeeded(taskManager.RegisterClient(*client_)));
    }
    ~GuiClient() { std::ignore = taskManager_.UnregisterClient(*client_); }

    ost::Object& object() { return *client_; }

    const std::uint32_t pid;

private:
    // Must outlive this object, whose destructor still calls it.
    ost::ITaskManager& taskManager_;
    ost::ObjectPtr client_;
};

}  // namespace vesp
