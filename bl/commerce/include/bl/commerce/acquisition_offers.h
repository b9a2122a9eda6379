// Offers for buying or renewing the product.
#pragma once

#include "bl/commerce/request.h"
#include "tuva/structure.h"

namespace product_platform {

inline constexpr tuva::ClassId kAcquisitionOfferProviderClass{0xC024E33D};

// Both functions take an environment variable. If it's "1", a link replaces the offers.
struct IAcquisitionOfferConfigurator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6994BE9F};
    virtual tuva::result_t SetPurchaseLinkParameter(std::u16string_view variable) = 0;
    virtual tuva::result_t SetRenewalLinkParameter(std::u16string_view variable) = 0;
};

struct PriceProto {
    tuva::DateTime date_from, date_to;  // 0: unset
    double price = 0;
    double price_striked = 0;
    double price_renewal = 0;
    std::uint32_t discount_percentage = 0;
    tuva::string8_t token;
    TUVA_RECORD(PriceProto, 0xAA163568, date_from, date_to, price, price_striked, price_renewal,
                discount_percentage, token)
};

struct DisplayRulesProto {
    tuva::string16_t symbol, order, thousand, decimal;
    std::uint32_t precision = 0;
    bool discount_allowed = false;
    TUVA_RECORD(DisplayRulesProto, 0x0AE69AE6, symbol, order, thousand, decimal, precision, discount_allowed)
};

struct OfferPriceOption {
    tuva::string8_t id, master_partner, sku;
    TermType termType = TermType::Z;
    std::uint32_t termDuration = 0;
    std::uint32_t quantity = 0;
    tuva::vector_t<PriceProto> prices;  // valid now; never empty
};

struct ProductOffer {
    std::uint32_t productCode = 0;
    bool hasActualPrices = false;  // false: the members below are empty
    tuva::string8_t selectedPriceOptionId;
    tuva::vector_t<OfferPriceOption> priceOptions;
};

struct OfferData {
    tuva::string8_t siteId;
    tuva::vector_t<ProductOffer> products;
    DisplayRulesProto displayRules;
};

enum class AcquisitionOfferType : std::uint32_t { Purchase = 0, Renewal = 1 };

// If a function returns an error, the callback isn't called. 0x80000042: such offers aren't allowed. Only one
// request of each kind can use the server at a time; others get 0x80000063.
struct IAcquisitionOfferProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x01EBAC83};
    using OptionalText = std::optional<std::string_view>;  // missing: the product's own

    virtual tuva::result_t IsOfferRequestAllowed(AcquisitionOfferType type) = 0;  // 1: no
    virtual tuva::result_t RequestPurchaseOffer(const tuva::vector_t<std::uint32_t>& productCodes,
                                                OptionalText applicationId, OptionalText region,
                                                OptionalText language, std::string_view estore,
                                                std::string_view country, std::string_view siteId,
                                                IRequestCallback<OfferData>* callback,
                                                RequestHandle& handle) = 0;
    virtual tuva::result_t RequestRenewalOffer(std::string_view targetTier, bool segmentationOfferExpected,
                                               std::string_view country, std::string_view siteId,
                                               IRequestCallback<OfferData>* callback,
                                               RequestHandle& handle) = 0;
};

}  // namespace product_platform
