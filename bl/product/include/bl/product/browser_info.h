#pragma once

#include "tuva/windows/version_info.h"

namespace product_platform {

// The browser that shows the product's web pages.
struct BrowserInfo {
    tuva::string8_t Type;
    tuva::Version Version;
    std::uint32_t Compatibility = 0;
    TUVA_RECORD(BrowserInfo, 0xC005706F, Type, Version, Compatibility)
};

tuva::result_t GetBrowserInfo(std::u16string_view folder, BrowserInfo& browser);

}  // namespace product_platform
