// Creates localizers for texts of the host.
#pragma once

#include "tuva/host/localization.h"
#include "tuva/service_locator.h"

namespace bl::product {

// Throws if the host doesn't know the locale or has no texts for the component.
tuva::InterfacePtr<tuva::ILocalizer> MakeLocalizer(tuva::IServiceLocator& locator,
                                                   std::u16string_view component, std::string_view locale);

}  // namespace bl::product
