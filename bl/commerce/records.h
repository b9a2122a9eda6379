// Records for the servers' answers and the caches. Member names are also used in JSON and on disk.
#pragma once

#include "bl/commerce/acquisition_offers.h"

namespace bl::commerce {

// Storage section of all three caches.
inline constexpr std::string_view kCacheSection = "AcquisitionOfferProvider";

// Sale periods and prices are never active without a start, and never end without an end date.
inline bool IsActive(tuva::DateTime from, tuva::DateTime to, tuva::DateTime now) {
    // Both ends are included, and zero ticks mean that no date was given. With only a start of 1
    // March, an item is active from that moment on; with only an end, never.
    return from.ticks() != 0 && from <= now && (to.ticks() == 0 || now <= to);
}

// Entries from the future have expired, too: the clock was ahead when they were stored.
inline bool HasExpired(tuva::DateTime stored, std::uint32_t periodSec, tuva::DateTime now) {
    // Zero marks an entry that was never stored. An entry of 10:00:00 with a period of 600 seconds
    // is still valid at exactly 10:10:00 and has expired one tick later.
    return stored.ticks() == 0 || stored > now ||
           now.ticks() > stored.ticks() + periodSec * tuva::DateTime::kPerSecond;
}

// Returns the enumerator at the position of `text` in `names`. Throws 0x8000004C if `names` lacks it.
template <class Enum>
Enum FromName(std::string_view text, std::initializer_list<std::string_view> names) {
    // The match is exact and case-sensitive. `names` must follow the order of the enumerators,
    // which must count up from 0: in {"Z", "Y", "M", "D"}, "M" is at position 2 and gives the
    // enumerator with the value 2.
    const auto found = std::ranges::find(names, text);
    // Has to precede the cast, which would otherwise turn a failed search into a value past the
    // last name.
    tuva::Check(found == names.end() ? tuva::eNotFound : tuva::sOk);
    return static_cast<Enum>(found - names.begin());
}

inline product_platform::TermType ToTermType(std::string_view text) {
    return FromName<product_platform::TermType>(text, {"Z", "Y", "M", "D"});
}

namespace catalog {

// Either date may be missing: ToSchedule lists a product without a start until its end date.
struct ProductProto {
    std::uint32_t zurnProductCode = 0;
    std::uint32_t weight = 0;
    tuva::DateTime date_from, date_to;
    tuva::vector_t<tuva::string8_t> tags;
    TUVA_RECORD(ProductProto, 0x701C5DA2, zurnProductCode, weight, date_from, date_to, tags)
};
// Without date_from a period is never active, and its products aren't offered.
struct SaleItemsScheduleProto {
    tuva::DateTime date_from, date_to;
    tuva::string8_t estore;
    tuva::vector_t<ProductProto> products;
    TUVA_RECORD(SaleItemsScheduleProto, 0xE0EF6357, date_from, date_to, estore, products)
};
// While a period is active, saleitems_priority must be "minimal_price" or "explicit", or the
// catalog can't be converted.
struct AcquisitionProto {
    tuva::vector_t<SaleItemsScheduleProto> saleitems_schedule;
    tuva::string8_t saleitems_priority;
    TUVA_RECORD(AcquisitionProto, 0x7BF9D8AC, saleitems_schedule, saleitems_priority)
};
// One unknown `type` makes the conversion of the whole catalog throw, so nothing from that
// response is stored.
struct TermProto {
    tuva::string8_t type;
    std::uint32_t duration = 0;
    std::uint32_t weight = 0;
    TUVA_RECORD(TermProto, 0x3305E54B, type, duration, weight)
};
struct QuantityProto {
    std::uint32_t count = 0;
    std::uint32_t weight = 0;
    TUVA_RECORD(QuantityProto, 0xDDD2EE40, count, weight)
};
// Has no dates, so it's in the catalog whether or not a sale period is active.
struct RegistryRecordProto {
    std::uint32_t zurnProductCode = 0;
    tuva::string8_t tier;
    tuva::vector_t<TermProto> terms;
    tuva::vector_t<QuantityProto> quantities;
    TUVA_RECORD(RegistryRecordProto, 0xFE81AABD, zurnProductCode, tier, terms, quantities)
};
struct GetProductCatalogResponseProto {
    AcquisitionProto acquisition;
    tuva::vector_t<RegistryRecordProto> products_registry;
    TUVA_RECORD(GetProductCatalogResponseProto, 0x959A04A8, acquisition, products_registry)
};

// Decides whether the cached catalog fits a request. The defaulted comparison covers each member,
// so a new member takes part without further code.
struct RequestConstraints {
    std::uint32_t serviceId = 0;
    tuva::string8_t localization;
    bool operator==(const RequestConstraints&) const = default;
    TUVA_RECORD(RequestConstraints, 0x8A77D1E0, serviceId, localization)
};
struct RequestParams {
    RequestConstraints constraints;
    TUVA_RECORD(RequestParams, 0x1057BF64, constraints)
};
// A default-constructed cache means an empty one: its zero date makes HasExpired true, and its
// empty tag keeps If-None-Match out of the request.
struct ResponseCache {
    GetProductCatalogResponseProto response;
    RequestParams requestParams;
    tuva::DateTime date;  // of the last 200 or 304 response
    tuva::string8_t eTag;
    // Taken from max-age of the last response with a body; a confirmation leaves it as it was.
    std::uint32_t cacheValidPeriodSec = 0;
    TUVA_RECORD(ResponseCache, 0x5C4AD2FC, response, requestParams, date, eTag, cacheValidPeriodSec)
};

}  // namespace catalog

struct PriceOptionProto {
    tuva::string8_t id, master_partner, sku, term_type;
    std::uint32_t term_duration = 0;
    std::uint32_t quantity = 0;
    tuva::vector_t<product_platform::PriceProto> prices;
    TUVA_RECORD(PriceOptionProto, 0x73E75621, id, master_partner, sku, term_type, term_duration, quantity,
                prices)
};
struct ProductDataProto {
    std::uint32_t product_code = 0;
    tuva::string8_t selected_price_option_id;
    tuva::vector_t<PriceOptionProto> price_options;
    TUVA_RECORD(ProductDataProto, 0x1678EADF, product_code, selected_price_option_id, price_options)
};
// Shared by the purchase and renewal caches, so a change here alters the stored form of both.
struct GetOfferResponseProto {
    tuva::string8_t site_id;
    tuva::vector_t<ProductDataProto> product_data;
    product_platform::DisplayRulesProto display_rules;
    TUVA_RECORD(GetOfferResponseProto, 0xD5A599C4, site_id, product_data, display_rules)
};

namespace purchase {

struct RequestConstraints {
    tuva::string8_t applicationType, region, language, estore, country, siteId;
    bool operator==(const RequestConstraints&) const = default;
    TUVA_RECORD(RequestConstraints, 0x803DB6F2, applicationType, region, language, estore, country, siteId)
};
// productCodes is outside the constraints, so equal constraints don't mean that the same products
// were requested.
struct RequestParams {
    RequestConstraints constraints;
    tuva::vector_t<std::uint32_t> productCodes;
    TUVA_RECORD(RequestParams, 0xDF20ED12, constraints, productCodes)
};
struct ResponseCacheItem {
    GetOfferResponseProto response;
    RequestParams requestParams;
    tuva::DateTime date;
    TUVA_RECORD(ResponseCacheItem, 0x3206CA42, response, requestParams, date)
};
// Unlike the catalog's cache, this can hold several answers; a new one belongs at the end to keep
// the order.
struct ResponseCache {
    tuva::vector_t<ResponseCacheItem> items;  // oldest first
    TUVA_RECORD(ResponseCache, 0xF16F880C, items)
};

}  // namespace purchase

namespace renewal {

struct RequestConstraints {
    tuva::string8_t applicationType, region, language, targetTier;
    // Part of the comparison: constraints with true don't equal the same ones with false.
    bool segmentationOfferExpected = false;
    tuva::string8_t country, siteId;
    bool operator==(const RequestConstraints&) const = default;
    TUVA_RECORD(RequestConstraints, 0x312D19DD, applicationType, region, language, targetTier,
                segmentationOfferExpected, country, siteId)
};
struct RequestParams {
    RequestConstraints constraints;
    TUVA_RECORD(RequestParams, 0xF7A7AE9A, constraints)
};
struct ResponseCacheItem {
    GetOfferResponseProto response;
    RequestParams requestParams;
    tuva::DateTime date;
    TUVA_RECORD(ResponseCacheItem, 0x2940C179, response, requestParams, date)
};
// A type of its own, as its items carry other constraints than those of purchase::ResponseCache.
struct ResponseCache {
    tuva::vector_t<ResponseCacheItem> items;  // oldest first
    TUVA_RECORD(ResponseCache, 0xD9E8CB84, items)
};

}  // namespace renewal
}  // namespace bl::commerce
