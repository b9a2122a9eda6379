// Writes an imported configuration into the running product.
#pragma once

#include <set>

#include "bl/migration/product_config.h"

namespace bl::upgrade {

struct EntitiesToSkip {
    std::set<tuva::string16_t> names;  // of tasks and services
    std::set<tuva::string8_t> types;   // of tasks
};

namespace tuva_settings_operations {

// An entry that is refused is traced, and the others are applied. Answers the first failure to store one.
// Throws when a task's profile takes no change.
tuva::result_t ApplyProductConfig(tuva::IServiceLocator& sl, IProductConfig& productConfig,
                                  const EntitiesToSkip& tuvaEntitiesToSkip,
                                  const std::set<ost::String>& upgradedOstrelProfiles);

}  // namespace tuva_settings_operations
}  // namespace bl::upgrade
