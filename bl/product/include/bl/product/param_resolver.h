// Current values of the parameters that links and texts refer to by name.
#pragma once

#include "bl/product/url_template.h"  // IParamResolver

// Names are case-insensitive. "token" is a secret. Resolving it can take ten seconds, and
// "ServicePartnerName" five.
struct ILenientParamResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x571E794D};
    // Returns 0x8000004C if the parameter isn't found. Any other failure returns 0 and an empty value.
    virtual tuva::result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) = 0;
};
