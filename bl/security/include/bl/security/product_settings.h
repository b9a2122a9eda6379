#pragma once

#include "ostrel/records/bl_settings.h"
#include "tuva/service_locator.h"

namespace bl::security {

// Loads the settings of the profile "Product", including the password protection. Throws on failure.
ost::cBLSettings LoadProductProfileSettings(tuva::IServiceLocator& locator);

}  // namespace bl::security
