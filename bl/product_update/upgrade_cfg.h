// Tells the setup which agreements the user has already answered, so that it doesn't ask again.
#pragma once

#include "tuva/service_locator.h"

namespace bl::product_update {

// Replaces the file.
tuva::result_t WriteUpgradeCfg(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                               const tuva::string16_t& path);

}  // namespace bl::product_update
