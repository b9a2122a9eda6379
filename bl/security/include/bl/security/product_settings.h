#pragma once

#include "ostrel/records/bl_settings.h"
#include "tuva/service_locator.h"

namespace bl::security {

// The settings of the profile "Product", with the password protection in them. Throws when the host can't
// give them.
ost::cBLSettings LoadProductProfileSettings(tuva::IServiceLocator& locator);

}  // namespace bl::security
