#pragma once

#include "tuva/service_locator.h"
#include "tuva/structure.h"

namespace bl {

// Writes who sends it, and when, into the message's PortalMessage. One without that gets no time, and the
// rest only where it has members of the same names and types. What can't be had is left as it is.
void FillCommonInfo(tuva::any_struct_t& message, tuva::IServiceLocator& locator,
                    std::string_view productVersion) noexcept;

}  // namespace bl
