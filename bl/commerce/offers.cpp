#include "offers.h"

#include "tuva/text.h"

namespace bl::commerce {
namespace {

using namespace product_platform;
using tuva::DateTime;
using tuva::trace::TraceStream;

auto ValidAt(DateTime now) {
    return [now](const PriceProto& price) { return IsActive(price.date_from, price.date_to, now); };
}

ProductOffer ToOffer(const ProductDataProto& product, DateTime now) {
    ProductOffer offer{product.product_code};
    for (const PriceOptionProto& source : product.price_options) {
        OfferPriceOption option{source.id,
                                source.master_partner,
                                source.sku,
                                ToTermType(source.term_type),
                                source.term_duration,
                                source.quantity};
        std::ranges::copy_if(source.prices, std::back_inserter(option.prices), ValidAt(now));
        if (!option.prices.empty()) offer.priceOptions.push_back(std::move(option));
    }
    offer.hasActualPrices = !offer.priceOptions.empty();
    if (offer.hasActualPrices) offer.selectedPriceOptionId = product.selected_price_option_id;
    return offer;
}

std::optional<ProductOffer> FindOffer(OfferResponses responses, std::uint32_t code, tuva::ITracer* tracer) {
    for (const GetOfferResponseProto* response : responses) {
        const auto found = std::ranges::find(response->product_data, code, &ProductDataProto::product_code);
        if (found != response->product_data.end()) return ToOffer(*found, DateTime::Now());
        TUVA_TRACE(tracer, 700) << "Cannot find data for product code " << code;
    }
    return std::nullopt;
}

OfferData WithoutProducts(const GetOfferResponseProto& response) {
    return {.siteId = response.site_id, .displayRules = response.display_rules};
}

void Add(tolk::RestRequest& request, const char16_t* name, std::string_view value) {
    request.parameters.push_back({name, tuva::text::Cast<tuva::string16_t>(value)});
}
void AddUnlessEmpty(tolk::RestRequest& request, const char16_t* name, std::string_view value) {
    if (!value.empty()) Add(request, name, value);
}
void AddProduct(tolk::RestRequest& request, const auto& constraints) {
    Add(request, u"act-pid", constraints.applicationType);
    Add(request, u"region", constraints.region);
    Add(request, u"language", constraints.language);
}
void AddPlace(tolk::RestRequest& request, const auto& constraints) {
    AddUnlessEmpty(request, u"country", constraints.country);
    AddUnlessEmpty(request, u"site-id", constraints.siteId);
}

template <class Constraints>
TraceStream& WriteConstraints(TraceStream& out, const Constraints& constraints) {
    const char* separator = "Constraints: ";
    std::apply(
        [&](const auto&... field) {
            ((out << std::exchange(separator, ", ") << field.name << ": '" << constraints.*field.member
                  << "'"),
             ...);
        },
        Constraints::Fields());
    return out;
}

}  // namespace

bool HasKnownTerms(const GetOfferResponseProto& response) {
    return Succeeded(tuva::Guarded(nullptr, [&] {
        for (const ProductDataProto& product : response.product_data)
            for (const PriceOptionProto& option : product.price_options) ToTermType(option.term_type);
    }));
}

bool HasRelevantPrices(const GetOfferResponseProto& response, DateTime now) {
    const auto isFine = [&](const PriceOptionProto& option) {
        return option.prices.empty() || std::ranges::any_of(option.prices, ValidAt(now));
    };
    return std::ranges::all_of(response.product_data, [&](const ProductDataProto& product) {
        return product.price_options.empty() || std::ranges::any_of(product.price_options, isFine);
    });
}

// --- Purchase: offers for the requested products

void Purchase::AddQuery(tolk::RestRequest& request, const Params& params) {
    AddProduct(request, params.constraints);
    for (const std::uint32_t code : params.productCodes) Add(request, u"product-code", tuva::ToString(code));
    if (!params.productCodes.empty()) request.arrayParameters.push_back({u"product-code", 1});
    AddUnlessEmpty(request, u"estore", params.constraints.estore);
    AddPlace(request, params.constraints);
}

OfferData Purchase::BuildOfferPayload(const GetOfferResponseProto& response, const Params& params,
                                      tuva::ITracer* tracer) {
    OfferData data = WithoutProducts(response);
    const GetOfferResponseProto* const only[] = {&response};
    for (const std::uint32_t code : params.productCodes)
        data.products.push_back(FindOffer(only, code, tracer).value_or(ProductOffer{code}));
    return data;
}

std::optional<OfferData> Purchase::FindInCache(OfferResponses responses, const Params& params,
                                               tuva::ITracer* tracer) {
    OfferData data = WithoutProducts(*responses.front());
    for (const std::uint32_t code : params.productCodes) {
        TUVA_TRACE(tracer, 700) << "Try to find an offer for product code " << code;
        std::optional<ProductOffer> offer = FindOffer(responses, code, tracer);
        if (!offer) {
            TUVA_TRACE(tracer, 700) << "Cannot find all needed offers in cache, aborting cache processing";
            return std::nullopt;
        }
        data.products.push_back(std::move(*offer));
    }
    return data;
}

TraceStream& operator<<(TraceStream& out, const Purchase::Params& params) {
    out << "for product codes: ";
    for (const std::uint32_t code : params.productCodes) out << code << " ";
    return WriteConstraints(out, params.constraints);
}

// --- Renewal: offers for the products that the server names

void Renewal::AddQuery(tolk::RestRequest& request, const Params& params) {
    AddProduct(request, params.constraints);
    AddUnlessEmpty(request, u"act-verdict", params.constraints.targetTier);
    Add(request, u"soe", params.constraints.segmentationOfferExpected ? "true" : "false");
    AddPlace(request, params.constraints);
}

OfferData Renewal::BuildOfferPayload(const GetOfferResponseProto& response, const Params&, tuva::ITracer*) {
    OfferData data = WithoutProducts(response);
    const DateTime now = DateTime::Now();
    for (const ProductDataProto& product : response.product_data)
        data.products.push_back(ToOffer(product, now));
    return data;
}

std::optional<OfferData> Renewal::FindInCache(OfferResponses responses, const Params& params,
                                              tuva::ITracer* tracer) {
    OfferData data = BuildOfferPayload(*responses.front(), params, tracer);
    const auto lacking = std::ranges::find(data.products, false, &ProductOffer::hasActualPrices);
    if (lacking == data.products.end()) return data;
    TUVA_TRACE(tracer, 700)
        << "Abort cache processing: cannot find offer with actual prices for product code "
        << lacking->productCode;
    return std::nullopt;
}

TraceStream& operator<<(TraceStream& out, const Renewal::Params& params) {
    return WriteConstraints(out, params.constraints);
}

}  // namespace bl::commerce
