#pragma once

#include "tuva/service_locator.h"

namespace bl::migration {

// Resets services and profiles to their defaults, and stops at the first failure. Keeps the password
// protection, the language, and the backups.
tuva::result_t ResetSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

}  // namespace bl::migration
