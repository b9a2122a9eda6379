// Downloads icons of web sites.
#pragma once

#include "tuva/object.h"
#include "tuva/vector.h"

namespace product_platform {

struct IFaviconCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D813468};
    virtual tuva::result_t OnFavicon(tuva::result_t result, const tuva::vector_t<std::uint8_t>& icon) = 0;
};

// Each caller gets its own object. Releasing it cancels the download.
struct IFaviconDownloader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D813467};
    // Only one download at a time. If this succeeds, the callback receives the result, on any thread.
    virtual tuva::result_t Download(std::u16string_view page, IFaviconCallback* callback) = 0;
};

}  // namespace product_platform
