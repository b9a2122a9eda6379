// Queries and offers for purchases and renewals.
#pragma once

#include "records.h"
#include "tuva/host/portal_rest.h"

namespace bl::commerce {

using product_platform::OfferData;
using OfferResponses = std::span<const GetOfferResponseProto* const>;  // at least one; newest first

bool HasKnownTerms(const GetOfferResponseProto& response);
// Returns false if every price option of a product has prices, but none that are valid now.
bool HasRelevantPrices(const GetOfferResponseProto& response, tuva::DateTime now);

struct Purchase {
    using Params = purchase::RequestParams;
    using Cache = purchase::ResponseCache;
    static constexpr char kName[] = "PurchaseOffer";
    static constexpr std::string_view kCacheName = "ResponseCache_PurchaseOffer";
    static constexpr std::u16string_view kPath = u"/offer/product/geo/purchase";

    static void AddQuery(tolk::RestRequest& request, const Params& params);
    static OfferData BuildOfferPayload(const GetOfferResponseProto& response, const Params& params,
                                       tuva::ITracer* tracer);
    static std::optional<OfferData> FindInCache(OfferResponses responses, const Params& params,
                                                tuva::ITracer* tracer);
};

struct Renewal {
    using Params = renewal::RequestParams;
    using Cache = renewal::ResponseCache;
    static constexpr char kName[] = "RenewalOffer";
    static constexpr std::string_view kCacheName = "ResponseCache_RenewalOffer";
    static constexpr std::u16string_view kPath = u"/offer/product/geo/renewal";

    static void AddQuery(tolk::RestRequest& request, const Params& params);
    static OfferData BuildOfferPayload(const GetOfferResponseProto& response, const Params& params,
                                       tuva::ITracer* tracer);
    static std::optional<OfferData> FindInCache(OfferResponses responses, const Params& params,
                                                tuva::ITracer* tracer);
};

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const Purchase::Params& params);
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const Renewal::Params& params);

}  // namespace bl::commerce
