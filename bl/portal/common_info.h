#pragma once

#include "tuva/service_locator.h"
#include "tuva/structure.h"

namespace bl {

// Fills in the message's PortalMessage. Without one, fills in only members with the same names and types, but
// not the time. Values that can't be determined stay unchanged.
void FillCommonInfo(tuva::any_struct_t& message, tuva::IServiceLocator& locator,
                    std::string_view productVersion) noexcept;

}  // namespace bl
