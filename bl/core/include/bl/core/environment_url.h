// Addresses that the host may set.
#pragma once

#include "tuva/service_locator.h"

namespace product_platform {

// Takes "%Name%", else 0x80000046. A failure leaves `url` as it was.
tuva::result_t ExpandEnvironmentUrl(tuva::IServiceLocator& locator, std::u16string_view placeholder,
                                    tuva::string16_t& url);

}  // namespace product_platform
