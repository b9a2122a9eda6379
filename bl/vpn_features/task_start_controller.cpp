// Prevents updates from starting until the user accepts the license agreement.
#include "bl/agreements/agreements_service.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;

// Created by the task starting event itself, so no other logic has to ask for it.
class TaskStartController final : public Logic<TaskStartController, CreatedBy<ITaskStartingEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xA16CA2B8};
    static constexpr char kName[] = "TaskStartController";
    using Logic::Logic;

    // Answers eProhibited for an updater task while the agreement is not accepted. Other task
    // types pass before the agreement is even looked up. The question is asked again at each
    // start, so no state has to be reset after acceptance.
    tuva::result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo*) override {
        if (task.type != u"updater") return tuva::sOk;
        return Guarded(
            [&] { return agreements::IsEulaAccepted(*context().locator) ? tuva::sOk : tuva::eProhibited; });
    }
};

}  // namespace

extern const LogicRegistryRecord kTaskStartController = LogicRegistryRecord::Of<TaskStartController>();

}  // namespace bl::vpn_features
