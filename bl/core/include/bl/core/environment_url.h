// Expands URLs that the host can configure.
#pragma once

#include "tuva/service_locator.h"

namespace product_platform {

// Expands "%Name%". Returns 0x80000046 for texts without "%". Leaves `url` unchanged on failure.
tuva::result_t ExpandEnvironmentUrl(tuva::IServiceLocator& locator, std::u16string_view placeholder,
                                    tuva::string16_t& url);

}  // namespace product_platform
