/*
 * Checks the offer provider for purchases and renewals: the query it sends, the answers it keeps,
 * and the cases in which it refuses to ask. The helpers build JSON answers with prices that are
 * valid relative to the simulated clock. `Serve` answers a request that was just made, while
 * `IsCached` and `Query` look at whether and how it was sent, and end it with a 503 so that the
 * provider is free again. Since cached answers pile up within a test, its steps depend on the ones
 * before.
 */
#include "bl/product/rebranding.h"
#include "commerce_test.h"
#include "tuva/text.h"

namespace bl::commerce {
namespace {

using testing::ElementsAre;
using tuva::sOk;

// Both ends are fixed when the text is built: `Price(-9, -1)` ended one second ago, and `Price(0,
// 999)` ends 999 s from now. Moving the clock later makes the price expire.
std::string Price(std::int64_t from, std::int64_t to) {  // in seconds from now
    const auto ticks = [](std::int64_t seconds) {
        // The time goes into the JSON as a number of ticks, not as a date string.
        return std::to_string(tuva::DateTime::Now().ticks() + seconds * tuva::DateTime::kPerSecond);
    };
    return R"({"price": 9.5, "date_from": )" + ticks(from) + R"(, "date_to": )" + ticks(to) + "}";
}
// The default price is computed anew at each call, so it starts at the current simulated time. An
// empty `prices` gives a product with an option but no price.
std::string Product(int code, const std::string& prices = Price(0, 1'000'000),
                    const std::string& term = "Y") {
    return R"({"product_code": )" + std::to_string(code) +
           R"(, "selected_price_option_id": "a", "price_options": [
        {"id": "a", "term_type": ")" +
           term + R"(", "prices": [)" + prices + "]}]}";
}
tolk::RestResponse Offer(const std::string& products, const std::string& site = "site") {
    return {
        200, {}, tuva::string8_t(R"({"site_id": ")" + site + R"(", "product_data": [)" + products + "]}")};
}

struct OffersTest : CommerceTest {
    result_t Buy(const tuva::vector_t<std::uint32_t>& codes, std::string_view estore = {}) {
        return provider->RequestPurchaseOffer(codes, {}, {}, {}, estore, {}, {}, heard.get(), handle);
    }
    result_t Renew() { return provider->RequestRenewalOffer({}, false, {}, {}, heard.get(), handle); }
    // Answers the request that was just made.
    std::vector<result_t> Serve(result_t requested, const tolk::RestResponse& response) {
        EXPECT_EQ(requested, sOk);
        // Drops results left by earlier steps, such as the 503 of `IsCached`, so that just those
        // of this answer are returned.
        heard->Take();
        rest.Answer(response);
        return heard->Take();
    }
    bool IsCached(result_t requested) {
        EXPECT_EQ(requested, sOk);
        // A cached answer is delivered without a request, so nothing waits in the client.
        // Otherwise the 503 ends the request and adds nothing to the cache.
        const bool cached = !rest.waiting;
        if (!cached) rest.Answer({503});
        return cached;
    }
    // Lists the parameters in the order in which they were sent, each as `name=value` with a space
    // after it. It needs a request that the cache can't answer.
    std::string Query(result_t requested) {
        EXPECT_FALSE(IsCached(requested));
        std::string query;
        for (const auto& [name, value] : rest.requests.back().parameters)
            query += tuva::text::Utf16ToUtf8(name + u"=" + value + u" ");
        return query;
    }

    const InterfacePtr<IAcquisitionOfferProvider> provider =
        Get<IAcquisitionOfferProvider>(kAcquisitionOfferProviderClass);
    const InterfacePtr<Heard<OfferData>> heard = tuva::Make<Heard<OfferData>>();
};

TEST_F(OffersTest, SendsQueryParametersInOrder) {
    // The region `FR` that is passed in replaces the `US` of the locale, and the product codes
    // keep the caller's order, 2 before 1.
    EXPECT_EQ(
        Query(provider->RequestPurchaseOffer({2, 1}, "app", "FR", {}, "e", "c", "s", heard.get(), handle)),
        "act-pid=app region=FR language=en product-code=2 product-code=1 estore=e country=c site-id=s ");
    EXPECT_THAT(rest.requests.back().arrayParameters, ElementsAre(testing::FieldsAre(u"product-code", 1u)));
    EXPECT_EQ(Query(provider->RequestRenewalOffer("plus", true, "c", "s", heard.get(), handle)),
              "act-pid=vesp region=US language=en act-verdict=plus soe=true country=c site-id=s ");
    // `en` without a region becomes `int`, whereas `de` gets an empty region. With an underscore
    // the locale isn't split at all and both values are empty.
    for (const auto& [locale, sent] : {std::pair{u"en", "region=int language=en"},
                                       {u"de", "region= language=de"},
                                       {u"en_US", "region= language="}}) {
        environment->Set(u"Localization", locale);
        EXPECT_EQ(Query(Renew()), "act-pid=vesp " + std::string(sent) + " soe=false ");
    }
}

TEST_F(OffersTest, CombinesCachedAnswersForAPurchase) {
    // Of the three prices of product 2, the first has ended and the last has no dates, so one
    // remains. Product 3 isn't in the answer but is still listed, without options.
    Serve(Buy({2, 3}), Offer(Product(2, Price(-9, -1) + "," + Price(0, 999) + R"(, {"price": 1})"), "old"));
    ASSERT_EQ(heard->last.products.size(), 2u);
    EXPECT_EQ(heard->last.products[0].priceOptions.at(0).prices.size(), 1u);
    EXPECT_THAT(heard->last.products[1], testing::FieldsAre(3u, false, "", testing::IsEmpty()));

    Serve(Buy({1}), Offer(Product(1), "new"));
    // The two products come from two separate answers. The site is that of the newer answer, and
    // the order is that of the request.
    EXPECT_TRUE(IsCached(Buy({2, 1})));
    EXPECT_EQ(heard->last.siteId, "new");
    EXPECT_EQ(heard->last.products.at(0).productCode, 2u);
    // Product 3 had no offer, so there is nothing to reuse for it. The next line shows that
    // answers for one store don't serve another.
    EXPECT_FALSE(IsCached(Buy({3})));
    EXPECT_FALSE(IsCached(Buy({1}, "another store")));

    const auto countStored = [&] {
        return Stored<purchase::ResponseCache>("AcquisitionOfferProvider", "ResponseCache_PurchaseOffer")
            ->items.size();
    };
    Advance(1000s);  // the price of product 2 has expired
    // The price of product 1 lasts 1,000,000 s and is still good. Asking for it also removes the
    // expired entry of product 2, so one of two remains.
    EXPECT_TRUE(IsCached(Buy({1})));
    EXPECT_EQ(countStored(), 1u);
    // The entry is 1000 s old by now, more than the 60 s allowed here. It is neither used nor
    // kept, though its price is still valid.
    environment->Set(u"OfferCacheExpirationPeriodInSec", u"60");
    EXPECT_FALSE(IsCached(Buy({1})));
    EXPECT_EQ(countStored(), 0u);
}

TEST_F(OffersTest, UsesCachedRenewalsOnlyWithPricesForAllProducts) {
    // Product 2 has no price. The answer is reported as a success but not reused, which the
    // `Serve` on the next line proves by needing a new request.
    EXPECT_THAT(Serve(Renew(), Offer(Product(1) + "," + Product(2, ""))), ElementsAre(sOk));
    Serve(Renew(), Offer(Product(1)));
    EXPECT_TRUE(IsCached(Renew()));
    EXPECT_EQ(Stored<renewal::ResponseCache>("AcquisitionOfferProvider", "ResponseCache_RenewalOffer")
                  ->items.size(),
              2u);
}

TEST_F(OffersTest, DoesNotCacheUnusableAnswers) {
    // `W` isn't a known term type, so the product is dropped. Alone it leaves nothing to offer,
    // which gives `eNotFound`; next to a usable product it is ignored.
    const std::string unknownTerm = Product(1, Price(0, 9), "W");
    EXPECT_THAT(Serve(Buy({1}), Offer(unknownTerm)), ElementsAre(tuva::eNotFound));
    // Unlike in the catalog, a 304 is an error here. So is a 200 with an empty body on the next
    // line.
    EXPECT_THAT(Serve(Buy({1}), {304}), ElementsAre(tuva::eUnexpected));
    EXPECT_THAT(Serve(Buy({1}), {200}), ElementsAre(tuva::eUnexpected));
    EXPECT_THAT(Serve(Buy({2}), Offer(unknownTerm + "," + Product(2))), ElementsAre(sOk));
    // The successful answer above contained product 1 too, but its dropped offer must not count as
    // cached.
    EXPECT_FALSE(IsCached(Buy({1})));
}

TEST_F(OffersTest, RefusesRequestsWhenInstallationOrRebrandingForbidsThem) {
    // The first value stands for purchases. The second uses type 7, which follows the rule for
    // renewals below.
    const auto allowed = [&] {
        return std::pair(provider->IsOfferRequestAllowed(AcquisitionOfferType::Purchase) == sOk,
                         provider->IsOfferRequestAllowed(AcquisitionOfferType{7}) == sOk);
    };
    // The text `false` doesn't switch prices off; the text `0` further down does.
    environment->Set(u"EnablePriceShowing", u"false");
    environment->Set(u"Link", u"1");
    EXPECT_EQ(allowed(), std::pair(true, true));
    // `%Link%` expands to `1`. The variable had no effect until it was named as the link
    // parameter, and it blocks renewals only.
    EXPECT_EQ(Get<IAcquisitionOfferConfigurator>()->SetRenewalLinkParameter(u"%Link%"), sOk);
    EXPECT_EQ(allowed(), std::pair(true, false));
    EXPECT_EQ(Renew(), tuva::eNotSupported);
    environment->Set(u"EnablePriceShowing", u"0");
    EXPECT_EQ(allowed(), std::pair(false, false));

    struct Rebranding final : tuva::Implements<IRebrandingProvider> {
        result_t GetRebrandingConfiguration(RebrandingConfiguration& out) override {
            return out.hidePrices = true, sOk;
        }
    };
    // Allows prices again, so the refusal below can only come from the rebranding.
    environment->Set(u"EnablePriceShowing", u"1");
    Put<IRebrandingProvider>(tuva::Make<Rebranding>());
    EXPECT_EQ(Buy({1}), tuva::eNotSupported);
    // The refusals are return values only; the listener hears nothing.
    EXPECT_THAT(heard->results, testing::IsEmpty());
}

}  // namespace
}  // namespace bl::commerce
