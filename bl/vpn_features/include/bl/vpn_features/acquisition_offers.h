// Offers to buy the product or to renew it.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

inline constexpr tuva::ClassId kAcquisitionOfferProviderClass{0xC024E33D};

// Each takes a variable of the product's environment. Where that is "1", a link stands in for the offers.
struct IAcquisitionOfferConfigurator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6994BE9F};
    virtual tuva::result_t SetPurchaseLinkParameter(std::u16string_view variable) = 0;
    virtual tuva::result_t SetRenewalLinkParameter(std::u16string_view variable) = 0;
};

}  // namespace product_platform
