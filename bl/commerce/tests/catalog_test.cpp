/*
 * Drives the catalog provider through a simulated REST client, and checks what it reports, stores
 * and sends. `Fetch` is the usual path: ask, answer the pending request, take the results. `Ask`
 * alone shows whether the cache was enough, because then no request is left waiting. Provider,
 * listener, stored record and simulated clock last for a whole test, so the order of fetches and
 * clock steps matters. The last test needs none of this and covers the joining of URL parts.
 */
#include "commerce_test.h"
#include "rest_call.h"

namespace bl::commerce {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using tolk::RestResponse;
using tuva::sOk;

// Just the period `now` with product 1 is valid. `never` has a null start and `past` ended in
// 2002; within `now`, product 2 ended in 2002 and product 3 starts in 2999.
constexpr char kCatalog[] = R"({"acquisition": {"saleitems_priority": "explicit", "saleitems_schedule": [
    {"estore": "never", "date_from": null},
    {"estore": "past", "date_from": "2001-01-01Z", "date_to": "2002-01-01Z"},
    {"estore": "now", "date_from": "2001-01-01Z", "products": [
        {"zurnProductCode": 1, "weight": 5, "tags": ["best"]},
        {"zurnProductCode": 2, "date_to": "2002-01-01Z"},
        {"zurnProductCode": 3, "date_from": "2999-01-01Z"}]}]},
  "products_registry": [{"zurnProductCode": 1, "tier": "plus", "terms": [{"type": "M", "duration": 6}],
                         "quantities": [{"count": 3, "weight": 1}]}]})";

// The header names are in unusual case on purpose: other cases below use `ETag` and
// `Cache-Control`, so the lookup has to ignore case.
RestResponse Ok(std::string_view body, const char* cacheControl = "public, max-age=3600",
                const char* eTag = "v1") {
    return {200, {{"etag", eTag}, {"CACHE-CONTROL", cacheControl}}, tuva::string8_t(body)};
}
// The code is put into the JSON without escaping, so it must not contain quotes.
RestResponse Error(std::uint16_t status, const std::string& code) {
    return {status, {}, tuva::string8_t(R"({"errCode": ")" + code + "\"}")};
}
// `date` is a raw JSON value: a caller brings the quotes for a string, or leaves them out to send
// a number.
RestResponse From(const std::string& date) {
    return Ok(R"({"acquisition": {"saleitems_priority": "explicit", "saleitems_schedule": [{"date_from": )" +
              date + "}]}}");
}

struct CatalogTest : CommerceTest {
    result_t Ask() { return provider->RequestCatalog(heard.get(), handle); }
    // Works only if the provider really sends a request. If the cache answers, no callback is
    // waiting and the assertion in `Answer` fails, so a successful `Fetch` also proves that the
    // cache was not used.
    std::vector<result_t> Fetch(const RestResponse& response, result_t result = sOk) {
        EXPECT_EQ(Ask(), sOk);
        rest.Answer(response, result);
        return heard->Take();
    }
    catalog::ResponseCache Cache() {
        return Stored<catalog::ResponseCache>("AcquisitionOfferProvider", "ResponseCache_Catalog").value();
    }

    InterfacePtr<IProductCatalogProvider> provider = Get<IProductCatalogProvider>();
    const InterfacePtr<Heard<ProductCatalog>> heard = tuva::Make<Heard<ProductCatalog>>();
};

TEST_F(CatalogTest, ReturnsValidItemsAndCachesThemUntilTheyExpire) {
    EXPECT_THAT(Fetch(Ok(kCatalog)), ElementsAre(sOk));
    // A reference, so the checks further down see the latest answer rather than the first one.
    const ProductCatalog& catalog = heard->last;
    EXPECT_EQ(catalog.schedule.estore, "now");
    EXPECT_EQ(catalog.priority, SaleItemsPriority::Explicit);
    ASSERT_EQ(catalog.schedule.products.size(), 1u);
    EXPECT_THAT(catalog.schedule.products[0].tags, ElementsAre("best"));
    EXPECT_EQ(catalog.registry.at(0).terms.at(0).type, TermType::M);
    EXPECT_EQ(catalog.registry.at(0).quantities.at(0).count, 3u);
    EXPECT_EQ(rest.requests[0].checkAccess, 0x4983C9E7);

    // The lifetime of 3600 s includes its last moment: at exactly 3600 s the cache still answers,
    // and one tick of 100 ns later a request is needed.
    Advance(3600s);
    EXPECT_EQ(Ask(), sOk);
    EXPECT_THAT(heard->Take(), ElementsAre(sOk));
    Advance(winapi::Ticks100ns(1));
    // A 304 has no body here, so the catalog that is reported must come from the cache. It also
    // sets the date of the record to now, which starts the lifetime again.
    EXPECT_THAT(Fetch({304}), ElementsAre(sOk));
    EXPECT_EQ(catalog.schedule.estore, "now");
    EXPECT_EQ(Cache().date, tuva::DateTime::Now());
}

TEST_F(CatalogTest, ReportsInvalidAnswersAndKeepsTheCache) {
    Fetch(Ok(kCatalog));
    const catalog::ResponseCache before = Cache();
    // Two hours exceed the lifetime of 3600 s. As failures don't renew the record, it stays
    // expired, and each case below sends its own request.
    Advance(2h);
    // Some pairs differ in one detail. Codes are matched with case, so `wrong_X_FORMAT` falls
    // through to the unexpected result. February 29, 2023 has the right format but doesn't exist,
    // hence a different error than for a wrong format. A missing `Cache-Control` or `ETag` counts
    // as not found. The number of `max-age` must end its header, and 4294967296 is one more than
    // 32 bits can hold.
    const std::pair<RestResponse, std::uint32_t> cases[] = {
        {{429}, 0x80000063},
        {{503}, 0x80000063},
        {Error(500, "PRICE_LIST_CORRUPTED"), 0x8000005D},
        {{500, {}, "<html>"}, 0x8000006A},
        {Error(400, "REQUIRED__MISSING"), 0x80000073},
        {Error(400, "WRONG_X_FORMAT"), 0x80000046},
        {Error(400, "wrong_X_FORMAT"), 0x80000040},
        {Error(400, "PRICE_LIST_NOT_FOUND"), 0x8000004C},
        {{404}, 0x80000040},
        {Ok(R"({"acquisition": {)"), 0x80000046},
        {Ok("[]"), 0x8000005D},
        {Ok("7"), 0x8000005D},
        {Ok(R"({"acquisition": 7})"), 0x8000005D},
        {Ok(R"({"products_registry": {}})"), 0x8000005D},
        {Ok(R"({"products_registry": [7]})"), 0x8000005D},
        {Ok(R"({"products_registry": [{"tier": []}]})"), 0x8000005D},
        {Ok(R"({"products_registry": [{"zurnProductCode": "x"}]})"), 0x8000005D},
        {Ok(R"({"products_registry": [{"terms": [{"type": "y"}]}]})"), 0x8000004C},
        {From(R"("2024-03-01")"), 0x80000040},
        {From(R"("2024-03-01T10:20:30")"), 0x80000040},
        {From(R"("2024/03/01Z")"), 0x80000040},
        {From("20240301"), 0x80000040},
        {From(R"("2023-02-29Z")"), 0x80000046},
        {{200, {{"ETag", "v2"}}, "{}"}, 0x8000004C},
        {{200, {{"Cache-Control", "max-age=1"}}, "{}"}, 0x8000004C},
        {Ok("{}", "no-cache"), 0x80000046},
        {Ok("{}", "max-age="), 0x80000046},
        {Ok("{}", "max-age=3600, public"), 0x80000046},
        {Ok("{}", "max-age=4294967296"), 0x80000046},
    };
    for (const auto& [response, error] : cases)
        EXPECT_THAT(Fetch(response), ElementsAre(tuva::Result(error))) << response.status << response.body;
    // A transport failure reaches the listener unchanged; the empty response isn't looked at.
    EXPECT_THAT(Fetch({}, tuva::eOperationTimeout), ElementsAre(tuva::eOperationTimeout));
    // The comparison covers the whole record with its date, so a failed answer may not even
    // prolong the lifetime.
    EXPECT_TRUE(tuva::Equal(tuva::any_struct_t(before).view(), tuva::any_struct_t(Cache()).view()));
}

TEST_F(CatalogTest, IgnoresFractionsAndTimeZonesInDates) {
    // `kDay` is midnight UTC of 2024-03-01, and `kTime` adds 37230 s for 10:20:30. The offset
    // `+03:00` isn't subtracted: the clock time is taken as if it were UTC.
    constexpr std::int64_t kDay = 1709251200, kTime = kDay + 10 * 3600 + 20 * 60 + 30;
    for (const auto& [text, seconds] : {std::pair{"2024-03-01Z", kDay},
                                        {"2024-03-01T10:20:30.999+03:00", kTime},
                                        {"2024-03-01 10:20:30-01", kTime}}) {
        EXPECT_THAT(Fetch(From('"' + std::string(text) + '"')), ElementsAre(sOk));
        EXPECT_EQ(heard->last.schedule.dateFrom, tuva::DateTime::FromEpochSeconds(seconds)) << text;
        // Lets the cached answer expire, or the next `Fetch` would find no request to answer.
        Advance(2h);
    }
}

TEST_F(CatalogTest, ClearsTheCacheWhenTheLocaleChanges) {
    // The locale is sent in lower case with its own separator, and a fourth part such as `x1` is
    // cut off.
    for (const auto& [locale, sent] :
         {std::pair{u"sr-Latn-RS-x1", u"sr-latn-rs"}, {u"en_US", u"en_us"}, {u"pt", u"pt"}}) {
        environment->Set(u"Localization", locale);
        // The clock stands still between the rounds, so a request is sent only because the change
        // of locale dropped the cached answer.
        Fetch(Ok(kCatalog));
        EXPECT_EQ(rest.requests.back().pathParameters.at(1).Value, sent);
        // Nothing of the dropped record, such as its ETag, goes out with the request.
        EXPECT_THAT(rest.requests.back().httpParams.headers, IsEmpty());
    }
}

TEST_F(CatalogTest, RequestsTheCatalogAgainWhenNoPeriodIsActive) {
    Fetch(From(R"("2999-01-01Z")"));
    // The only period of the first answer lies in the future, so that answer isn't reused although
    // it is fresh. The second answer has no schedule at all and does serve the next `Ask`, which
    // leaves the count at 2.
    Fetch(Ok("{}"));
    EXPECT_EQ(Ask(), sOk);
    EXPECT_EQ(rest.requests.size(), 2u);
}

TEST_F(CatalogTest, RequestsTheCatalogAgainWhenTheClockIsSetBack) {
    Fetch(Ok(kCatalog));
    // The record now has a date in the future. It no longer counts as fresh, but its catalog can
    // still satisfy a 304.
    machine.clock().SetTime(machine.clock().Now() - 1);
    EXPECT_THAT(Fetch({304}), ElementsAre(sOk));
}

TEST_F(CatalogTest, RecoversFromInvalidStoredData) {
    // The ETag isn't valid UTF-8 and ends in a carriage return, which a header can't contain. The
    // next request must leave it out rather than fail.
    Fetch(Ok(kCatalog, "max-age=0", "\xFF\r"));
    Advance(1s);
    EXPECT_THAT(Fetch(Ok(kCatalog)), ElementsAre(sOk));
    EXPECT_THAT(rest.requests.back().httpParams.headers, IsEmpty());

    // The record is altered after the old provider is released, so the new provider starts from
    // the altered one. By its date it would still be fresh; the request without headers shows that
    // it was discarded.
    catalog::ResponseCache poisoned = Cache();
    poisoned.response.acquisition.saleitems_priority = "other";
    provider.reset();
    Restart();
    Store("AcquisitionOfferProvider", "ResponseCache_Catalog", poisoned);
    provider = Get<IProductCatalogProvider>();
    EXPECT_THAT(Fetch(Ok(kCatalog)), ElementsAre(sOk));
    EXPECT_THAT(rest.requests.back().httpParams.headers, IsEmpty());
}

TEST_F(CatalogTest, RunsOneRequestAtATimeAndAnswersItOnce) {
    EXPECT_EQ(provider->RequestCatalog(nullptr, handle), tuva::eInvalidArgument);
    // A refusal by the client must not leave the provider busy: the next `Ask` succeeds.
    rest.refusal = tuva::eAccessDenied;
    EXPECT_EQ(Ask(), tuva::eAccessDenied);
    rest.refusal = sOk;
    EXPECT_EQ(Ask(), sOk);
    // While a request is pending, a second one is turned down and not sent. The refused attempt
    // above isn't recorded either, so the count is 1.
    EXPECT_EQ(Ask(), tuva::eNotReady);
    EXPECT_EQ(rest.requests.size(), 1u);

    heard->then = [&] {  // starts the next request, and throws
        EXPECT_EQ(Ask(), sOk);
        throw std::runtime_error("careless");
    };
    // This answer has no active period, so the `Ask` inside the callback can't be served from the
    // cache and sends a request. The exception must not get through to `Answer`, which expects
    // `sOk`.
    rest.Answer(From(R"("2999-01-01Z")"));
    const auto again = rest.waiting;
    rest.Answer({503});
    // A second response to a finished request is accepted but not reported, so two results are
    // heard and not three.
    EXPECT_EQ(again->OnResponse(sOk, Ok(kCatalog)), sOk);
    EXPECT_THAT(heard->Take(), ElementsAre(sOk, tuva::eNotReady));
}

TEST(AppendUrlPath, JoinsPartsWithOneSlash) {
    tolk::RestRequest request;
    // The pieces go into the same request one after another, so each expected URL builds on the
    // one before.
    for (const auto& [piece, url] : {std::pair{u"/a//", u"/a//"}, {u"//b/", u"/a/b/"}, {u"/", u"/a/b"}}) {
        AppendUrlPath(request, piece);
        EXPECT_EQ(request.url, url);
    }
}

}  // namespace
}  // namespace bl::commerce
