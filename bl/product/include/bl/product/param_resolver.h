// The current values of the product's parameters, by the names that links and texts know them by.
#pragma once

#include "bl/product/url_template.h"  // IParamResolver

// Names are compared without case. "token" is a secret, and may keep the caller waiting for ten seconds;
// "ServicePartnerName" for five.
struct ILenientParamResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x571E794D};
    // 0x8000004C for a name that nobody knows. Any other failure is answered with 0 and an empty value.
    virtual tuva::result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) = 0;
};
