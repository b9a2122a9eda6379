// The updater's tasks in the host's task manager.
#pragma once

#include "bl/updater/update_controller.h"
#include "ostrel/records/updater.h"
#include "ostrel/services.h"
#include "tuva/host/manager_errors.h"

namespace bl::updater {

inline constexpr char kProductProfile[] = "Product", kProtectionProfile[] = "Protection";
inline constexpr char kBasesCorrupted[] = "BasesCorrupted";  // a product state

// The type of the record determines which part of the "Updater" profile is read.
inline tuva::result_t ReadUpdaterProfile(tuva::IServiceLocator& locator, ost::Serializable& record) {
    return ost_tuva::OstrelErrorToTuvaResult(
        ost::GetTaskManager(locator).GetProfileInfo(product_platform::kUpdaterTask, record));
}

class OnDemandTaskManager {
public:
    explicit OnDemandTaskManager(tuva::IServiceLocator& locator)
        : manager_(tuva::Get<ost::IOnDemandTaskManager>(locator)) {}

    ost::UpdaterTaskSettings GetTaskConfig(std::string_view task) const {
        ost::UpdaterTaskSettings config;
        if (const tuva::result_t result = manager_->GetTaskConfig(task, config); Failed(result))
            throw tuva::TaskError("OnDemandTaskManager::GetTaskConfig() failed", task, result);
        return config;
    }

private:
    const tuva::InterfacePtr<ost::IOnDemandTaskManager> manager_;
};

}  // namespace bl::updater
