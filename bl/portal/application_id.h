// The portal's number for this product.
#pragma once

#include "bl/portal/registration.h"
#include "bl/product/product_information.h"
#include "tuva/host/environment.h"

namespace bl::portal {

// Throws 0x8000004C if the portal doesn't know the product.
product_platform::PortalApplicationId GetPortalApplicationId(IProductInformationProvider& product,
                                                             tuva::IEnvironment* environment);

}  // namespace bl::portal
