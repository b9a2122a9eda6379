#include "bl/core/logic.h"
#include "bl/notifications/task_saving.h"
#include "tuva/host/power.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// While the machine sleeps, enables the mode of IResourceSavingTaskManager that has this logic's name.
class PauseTasksInHibernation final
    : public Logic<PauseTasksInHibernation, Requires<IResourceSavingTaskManager>,
                   Serves<IPauseTasksInHibernation>, Follows<tuva::ISystemPowerEvents>> {
public:
    static constexpr tuva::ClassId kClassId = kPauseTasksInHibernationClass;
    static constexpr char kName[] = "PauseTasksInHibernation";

    using Logic::Logic;

    result_t SetTasks(const tuva::vector_t<TaskRule>& tasks) override {
        return Guarded(
            [&] { return Get<IResourceSavingTaskManager>().SetModeRules(kName, tasks, eCancelledBySleep); });
    }

    result_t OnSystemSuspending() override {
        return Guarded([&] { return Get<IResourceSavingTaskManager>().EnableMode(kName); });
    }
    result_t OnSystemWakedUp() override {
        return Guarded([&] { return Get<IResourceSavingTaskManager>().DisableMode(kName); });
    }
    result_t OnSystemShutdown() override { return tuva::sOk; }
};

}  // namespace

extern const LogicRegistryRecord kPauseTasksInHibernation =
    LogicRegistryRecord::Of<PauseTasksInHibernation>();

}  // namespace bl::notifications
