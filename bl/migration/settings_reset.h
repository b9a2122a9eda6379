#pragma once

#include "tuva/service_locator.h"

namespace bl::migration {

// Gives services and profiles their defaults, and stops at the first failure. The password protection, the
// language and the backups stay.
tuva::result_t ResetSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

}  // namespace bl::migration
