#pragma once

#include <map>

#include "objects.h"
#include "ostrel/root.h"
#include "tuva/service_locator.h"

namespace host {

class TaskManager;

class OstrelRoot final : public PermanentNode<ost::Root> {
public:
    OstrelRoot(Objects& objects, tuva::IServiceLocator& locator);

    void SetTaskManager(TaskManager& taskManager) { taskManager_ = &taskManager; }

    ost::error_t RegisterClass(const ost::ClassRegistration& registration) override;
    ost::error_t CreateObject(ost::ObjectClass objectClass, ost::ObjectPtr& object) override;
    bool IsValid(const ost::Object* object) override;
    void DropMessageClass(ost::MessageClass messageClass) override;
    ost::error_t LoadComponent(std::string_view name, const ost::RemoteApi*& functions) override;
    tuva::IServiceLocator* GetServiceLocator() override { return &locator_; }
    ost::error_t ExpandPath(std::u16string& text) override;
    ost::error_t WriteTrace(ost::Object* object, std::uint32_t level, std::string_view text) override;

private:
    tuva::IServiceLocator& locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    TaskManager* taskManager_ = nullptr;
    std::mutex mutex_;
    std::map<ost::ObjectClass, ost::ObjectCreator> classes_;
};

}  // namespace host
