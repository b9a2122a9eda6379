// Starts the delayed tasks as soon as the lifecycle is ready. This product has no other conditions.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;

class DelayedStarter final : public Logic<DelayedStarter, CreatedBy<IReadyForDelayedStartEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x38B23697};
    static constexpr char kName[] = "DelayedStarter";
    using Logic::Logic;

    tuva::result_t OnReadyForDelayedStart() override {
        if (started_.exchange(true)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Ready for delayed start";
        return Guarded([&] {
            tuva::InterfacePtr<IStartDelayedTasksEvent> lifecycle;
            tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, lifecycle));
            std::ignore = lifecycle->OnStartDelayedTasks();
        });
    }

private:
    std::atomic<bool> started_ = false;
};

}  // namespace

extern const LogicRegistryRecord kDelayedStarter = LogicRegistryRecord::Of<DelayedStarter>();

}  // namespace bl::vpn_features
