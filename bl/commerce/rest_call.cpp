/*
 * Builds requests for the commerce endpoints, obtains a client from the portal, and adapts the
 * client's raw response callback to the caller's `IRestResponseSink`. A response enters through
 * `OnResponse`, which passes transport failures on unchanged and gives the rest to `Map`. There
 * the HTTP status and an optional error code from the JSON body select a row of the mapping table.
 * The sink gets one result per response. No state is kept between requests: a callback object
 * holds references to its locator, tracer and sink.
 */
#include "rest_call.h"

#include "bl/core/environment_url.h"
#include "tuva/host/json.h"
#include "tuva/text.h"
#include "tuva/wildcard.h"

namespace bl::commerce {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kCheckAccess = 0x4983C9E7;
constexpr result_t eRequiredParameterMissing = tuva::Result(0x80000073);

// The one field that is read from an error body. If the body can't be parsed, it stays empty and
// matches only rows without a mask.
struct ErrorCodeProto {
    tuva::string8_t errCode;
    TUVA_RECORD(ErrorCodeProto, 0x6E0C27D5, errCode)
};

struct ResponseMapping {
    std::uint16_t status;
    std::u16string_view errCode;  // a wildcard mask; empty: any code, or none
    result_t result;
};
// The first matching row wins, so a row with a mask must stand above the row for the same status
// without one. With the two 500 rows swapped, `PRICE_LIST_CORRUPTED` would yield `eInvalidState`.
// Status 400 has no row without a mask.
constexpr ResponseMapping kResponseMappingTable[] = {
    {200, u"", tuva::sOk},
    {304, u"", tuva::sFalse},
    {429, u"", tuva::eNotReady},
    {503, u"", tuva::eNotReady},
    {500, u"PRICE_LIST_CORRUPTED", tuva::eInvalidType},
    {500, u"", tuva::eInvalidState},
    {400, u"REQUIRED_*_MISSING", eRequiredParameterMissing},
    {400, u"WRONG_*_FORMAT", tuva::eInvalidArgument},
    {400, u"PRICE_LIST_NOT_FOUND", tuva::eNotFound},
};

result_t MapResponse(std::uint16_t status, std::u16string_view errCode) {
    // The `*` may match nothing: 400 with `REQUIRED__MISSING` fits `REQUIRED_*_MISSING`.
    for (const ResponseMapping& row : kResponseMappingTable)
        if (row.status == status && (row.errCode.empty() || tuva::WildcardMatch(errCode, row.errCode)))
            return row.result;
    // Reached by a status outside the table, such as 404 or 201, and by 400 with an unknown code.
    return tuva::eUnexpected;
}

class RestResponseCallback final : public tuva::Implements<tolk::IRestResponseCallback> {
public:
    RestResponseCallback(tuva::IServiceLocator& locator, InterfacePtr<tuva::ITracer> tracer,
                         InterfacePtr<IRestResponseSink> sink)
        : locator_(&locator), tracer_(std::move(tracer)), sink_(std::move(sink)) {}

    // `result` tells whether the exchange itself worked; the HTTP status counts only if it did.
    // The client gets `sOk` even if the sink returns an error.
    result_t OnResponse(result_t result, const tolk::RestResponse& response) override {
        if (Failed(result)) {
            TUVA_TRACE(tracer_.get(), 700) << "Request failed with result: " << result;
        } else {
            // An exception from `Map` becomes a failed result here, so the sink still gets its
            // answer.
            result = tuva::Guarded(tracer_.get(), [&] { return Map(response); }, "Failed to handle response");
        }
        // `sFalse` isn't a failure, so a 304 also passes its body and headers on.
        std::ignore = Failed(result) ? sink_->OnRestResponse(result, {}, {})
                                     : sink_->OnRestResponse(result, response.body, response.headers);
        return tuva::sOk;
    }

private:
    result_t Map(const tolk::RestResponse& response) const {
        TUVA_TRACE(tracer_.get(), 700) << "Raw string of the response: \n" << response.body;
        ErrorCodeProto error;
        // Bodies below 400 aren't parsed here; a malformed 200 is left for the sink to detect. A
        // parse error is ignored and not traced, since an error page may be HTML, and the status
        // alone then decides.
        if (response.status >= 400)
            std::ignore =
                tuva::Guarded(nullptr, [&] { tuva::DeserializeJson(*locator_, response.body, error); });
        const result_t result =
            MapResponse(response.status, tuva::text::Cast<tuva::string16_t>(error.errCode));
        TUVA_TRACE(tracer_.get(), 700)
            << "Parsed result from the response: " << result
            << " error message: " << (error.errCode.empty() ? "<Empty>" : error.errCode.c_str());
        return result;
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<IRestResponseSink> sink_;
};

}  // namespace

void AppendUrlPath(tolk::RestRequest& request, std::u16string_view piece) {
    tuva::string16_t& url = request.url;
    // The first piece is taken as it is, which keeps the double slash after a URL scheme.
    if (url.empty()) {
        url = piece;
        return;
    }
    // If the URL consists of slashes only, the search returns `npos`, and `npos + 1` wraps to 0,
    // so the whole text is erased.
    url.erase(url.find_last_not_of(u'/') + 1);
    // A piece of slashes only adds nothing, but the URL has lost its trailing slashes by now:
    // `/a/b/` plus `/` gives `/a/b`.
    if (const std::size_t start = piece.find_first_not_of(u'/'); start != piece.npos)
        url.append(u"/").append(piece.substr(start));
}

tolk::RestRequest MakeRestRequest(tuva::IServiceLocator& locator, const Endpoint& endpoint,
                                  std::u16string_view path) {
    tuva::string16_t named;
    // The configured address must have been expanded to something. A text that still starts with
    // `%` looks like an unexpanded placeholder, so the default is used instead.
    const bool usable =
        Succeeded(product_platform::ExpandEnvironmentUrl(locator, endpoint.placeholder, named)) &&
        !named.empty() && !named.starts_with(u'%');
    tolk::RestRequest request{.checkAccess = kCheckAccess, .allowTolkTelemetrySending = true};
    // The URL is empty at this point, so the base is copied unchanged, and the next call joins the
    // path to it.
    AppendUrlPath(request, usable ? named : endpoint.byDefault);
    AppendUrlPath(request, path);
    return request;
}

InterfacePtr<tolk::IRestClientAsync> CreateRestClient(tuva::IServiceLocator& locator) {
    InterfacePtr<tolk::IRestClientFactory> factory;
    // The factory is an extra interface of the portal client, and a client without it fails the
    // check. The tests put their simulated REST client in at this point.
    tuva::Check(tuva::Get<tolk::ITolkClient>(locator)->QueryInterface(tolk::IRestClientFactory::kIid,
                                                                      factory.PutVoid()));
    InterfacePtr<tolk::IRestClientAsync> client;
    tuva::Check(factory->CreateRestClient(client));
    return client;
}

InterfacePtr<tolk::IRestResponseCallback> MakeRestResponseCallback(tuva::IServiceLocator& locator,
                                                                   InterfacePtr<tuva::ITracer> tracer,
                                                                   InterfacePtr<IRestResponseSink> sink) {
    return tuva::Make<RestResponseCallback>(locator, std::move(tracer), std::move(sink));
}

}  // namespace bl::commerce
