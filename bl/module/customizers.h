// Configures the logics that this product shares with others.
#pragma once

#include "bl/core/factory_container.h"

namespace bl::module {

// `logics` must exist as long as the container creates logics.
void SetCustomizers(product_platform::factory_container& container,
                    product_platform::ILogicContainer& logics);

}  // namespace bl::module
