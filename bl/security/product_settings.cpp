#include "bl/security/product_settings.h"

#include "ostrel/services.h"

namespace bl::security {

ost::cBLSettings LoadProductProfileSettings(tuva::IServiceLocator& locator) {
    ost::ITaskManager& taskManager = ost::GetTaskManager(locator);
    ost::cBLSettings settings;
    tuva::Check(ost_tuva::OstrelErrorToTuvaResult(taskManager.GetProfileInfo("Product", settings)));
    return settings;
}

}  // namespace bl::security
