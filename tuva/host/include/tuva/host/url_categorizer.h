// Data about web addresses from the host's bases.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

struct IUrlCanonicalizer : IObject {
    static constexpr InterfaceId kIid{0xABA741BB};
    static constexpr std::uint32_t kForBases = 125;  // lower-case scheme and host, no fragment

    virtual result_t Canonicalize(std::string_view url, std::uint32_t options, string8_t& canonical) = 0;
};

struct UrlCategorizer : IObject {
    static constexpr InterfaceId kIid{0x23BB7D39};
    virtual result_t IsInBases(std::string_view canonicalUrl, bool& inBases) = 0;
};

}  // namespace tuva
