#include "ostrel/services.h"

#include "host/framework/service_locator.h"
#include "host/ostrel/ostrel.h"
#include "ostrel/records/profile.h"

namespace host {

using namespace ost;

namespace {

class Services final : public tuva::Implements<IOstrelRootProvider, IOstrelTaskManagerProvider,
                                               IFrameworkScheduler, IOnDemandTaskManager> {
public:
    explicit Services(OstrelFramework& framework) : framework_(framework) {}

    tuva::result_t GetRoot(Root*& root) override {
        root = &framework_.root();
        return tuva::sOk;
    }
    tuva::result_t GetTaskManager(ITaskManager*& taskManager) override {
        taskManager = &framework_.taskManager();
        return tuva::sOk;
    }

    tuva::result_t Start() override {
        framework_.EnableSchedules(true);
        return tuva::sOk;
    }
    tuva::result_t Stop() override {
        framework_.EnableSchedules(false);
        return tuva::sOk;
    }

    tuva::result_t GetTaskId(std::string_view name, std::uint32_t& taskId) override {
        cProfileBase task;
        const tuva::result_t result = GetTaskConfig(name, task);
        if (tuva::Succeeded(result)) taskId = static_cast<std::uint32_t>(task.taskId);
        return result;
    }
    tuva::result_t GetTaskConfig(std::string_view name, Serializable& settings) override {
        return Result(framework_.taskManager().GetProfileInfo(name, settings));
    }
    tuva::result_t ApplyTaskConfig(std::string_view name, const cTaskSchedule* schedule,
                                   const cTaskRunAs* credentials) override {
        cCfg config;
        const tuva::result_t known = GetTaskConfig(name, config);
        if (tuva::Failed(known)) return known;
        config.overrideMask = 0;
        if (schedule) {
            config.schedule = *schedule;
            config.overrideMask |= kScheduleMember;
        }
        if (credentials) {
            config.runAs = *credentials;
            config.overrideMask |= kRunAsMember;
        }
        return Result(
            framework_.taskManager().SetProfileInfo(name, config, nullptr, ITaskManager::kStoreNow));
    }

private:
    static tuva::result_t Result(ost::error_t error) {
        return error == ost::eNotFound ? eUnknownTask : ost_tuva::OstrelErrorToTuvaResult(error);
    }

    OstrelFramework& framework_;
};

}  // namespace

void OstrelFramework::AddServices(ServiceLocator& locator) {
    locator.AddAll(tuva::Make<Services>(*this));
}

}  // namespace host
