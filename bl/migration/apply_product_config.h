// Applies an imported configuration to tasks and services.
#pragma once

#include <set>

#include "bl/migration/product_config.h"

namespace bl::upgrade {

struct EntitiesToSkip {
    std::set<tuva::string16_t> names;  // names of tasks and services
    std::set<tuva::string8_t> types;   // types of tasks
};

namespace tuva_settings_operations {

// Traces refused entries, and applies the others. Returns the first failure to store an entry. Stops early,
// and returns the reason, if a service is missing or an entry can't be read. Throws if the change of a task
// can't be started.
tuva::result_t ApplyProductConfig(tuva::IServiceLocator& sl, IProductConfig& productConfig,
                                  const EntitiesToSkip& tuvaEntitiesToSkip,
                                  const std::set<ost::String>& upgradedOstrelProfiles);

}  // namespace tuva_settings_operations
}  // namespace bl::upgrade
