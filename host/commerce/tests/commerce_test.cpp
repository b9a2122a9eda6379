/*
 * Drives the commerce commands and services of a running product against loopback servers and the
 * simulated portal. The tests script the replies, then compare the printed lines, the recorded
 * requests and the results that callbacks receive. Cache expiry and time-outs are reached by
 * moving the clock instead of waiting. They cover caching, misbehaving servers, a proxy login and
 * the choice between the account's QR code and the static one.
 */
#include <qrencode.h>

#include "bl/commerce/acquisition_offers.h"
#include "bl/commerce/product_catalog.h"
#include "bl/commerce/qr_code.h"
#include "host/commerce/qr_code_service.h"
#include "host/portal/portal_client.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::MatchesRegex;
using tuva::result_t;
using vesp::LoopbackServer;
using Reply = LoopbackServer::Reply;

using CommerceTest = ProductTest;

// Records each end of a request, a success as `sOk`, so that a test can see that there was exactly
// one. The payload is dropped.
template <class Payload>
struct Heard final : tuva::Implements<IRequestCallback<Payload>> {
    result_t OnResult(const Payload&) override { return OnError(tuva::sOk); }
    result_t OnError(result_t result) override { return results.push_back(result), tuva::sOk; }
    std::vector<result_t> results;
};

constexpr std::uint32_t kForEver = 0xFFFFFFFF;

TEST_F(CommerceTest, CachesAndRevalidatesTheCatalog) {
    Start();
    // No server listens yet, so the command has to report a failed connection or name lookup.
    EXPECT_THAT(Run("catalog"), MatchesRegex("catalog: [^\n]*(connect|name)[^\n]*\n"));

    LoopbackServer site("https://static.norvane.example");
    site.On("*", [](const LoopbackServer::Request& request) {
        // A 304 has no body, so the right output after it shows that the stored catalog was used.
        if (request.headers.contains("if-none-match")) return Reply{.status = 304};
        return Reply{.body = R"({"acquisition": {"saleitems_priority": "explicit", "saleitems_schedule": [
                         {"estore": "shop", "date_from": "2001-01-01Z", "products": [
                             {"zurnProductCode": 1, "tags": ["best\u001b[2J"]}, {"zurnProductCode": 2, "date_to": "2002-01-01Z"}]}]},
                         "products_registry": [{"zurnProductCode": 1, "tier": "plus", "terms": [{"type": "Y", "duration": 1}]}]})",
                     .headers = {{"ETag", "\"v1\""}, {"Cache-Control", "max-age=3600"}}};
    });
    // Product 2 is missing because its sale ended in 2002. The escape character in the tag must
    // come out as readable text, or a server could control the terminal.
    const std::string onSale = "On sale at shop:\n  1 plus 1Y [best\\x1b[2J]\n";
    EXPECT_EQ(Run("catalog"), onSale);
    Restart();
    EXPECT_EQ(Run("catalog"), onSale);
    // Two commands with a restart between them made one request, so the stored catalog outlives a
    // run of the product.
    ASSERT_EQ(site.requests().size(), 1u);
    EXPECT_THAT(site.requests()[0].target, MatchesRegex("/saleitems/[0-9]+/win/v1/en-us/catalog.json"));

    // The reply was fresh for 3600 seconds. After two hours the product has to ask again, and
    // sends the ETag it kept.
    Run("clock +2h");
    EXPECT_EQ(Run("catalog"), onSale);
    EXPECT_EQ(site.requests().at(1).headers.at("if-none-match"), "\"v1\"");

    Run("locale de");
    EXPECT_EQ(Run("catalog"), onSale);
    EXPECT_THAT(site.requests().at(2).target, testing::EndsWith("/de/catalog.json"));
    // The German catalog has its own address, so the ETag of the English one must not be sent for
    // it.
    EXPECT_FALSE(site.requests().at(2).headers.contains("if-none-match"));
}

TEST_F(CommerceTest, CachesOffersForADayWhenTheirFlagIsOn) {
    host().environment->Set(u"OfferProductMethodUrl", u"https://prices.norvane.example/v2/");
    host().environment->Set(u"LicRenewLumoLinkSpecified", u"1");
    Start();
    EXPECT_EQ(Run("offers 1 2"), "offers: offers are turned off; \"help offers\" says how to turn them on\n");
    Run("flag bl.AcquisitionOfferV2 1");
    // The flag alone isn't enough for renewals: they stay off while LicRenewLumoLinkSpecified is
    // 1. The end of this test sets it to 0.
    EXPECT_EQ(Run("offers renew"),
              "offers: offers are turned off; \"help offers\" says how to turn them on\n");
    // The message changes from "turned off" to a connection failure, which shows that the flag
    // took effect.
    EXPECT_THAT(Run("offers 1 2"), MatchesRegex("offers: [^\n]*(connect|name)[^\n]*\n"));

    LoopbackServer site("https://prices.norvane.example");
    site.On(
        "*",
        Reply{.body =
                  R"({"display_rules": {"symbol": "$", "precision": 2}, "product_data": [{"product_code": 2,
        "price_options": [{"term_type": "M", "term_duration": 6, "quantity": 1, "prices": [
            {"price": 5, "date_from": 1, "date_to": 2}, {"price": 9.5, "date_from": 1}]}]}]})"});
    // The price of 5 ended at time 2, so 9.5 is left, and the precision of 2 makes it "9.50".
    const std::string price = "Product 2: 9.50 $ for 6M, quantity 1\n";
    // Product 1 was asked for, but the reply doesn't contain it; the product still reports it,
    // without a price.
    EXPECT_EQ(Run("offers 1 2"), "Product 1: no current price\n" + price);
    EXPECT_EQ(
        site.requests().at(0).target,
        "/v2/offer/product/geo/purchase?act-pid=vesp&region=US&language=en&product-code=1&product-code=2");
    // Product 2 alone is served from the stored reply for products 1 and 2, so the number of
    // requests stays at one.
    EXPECT_EQ(Run("offers 2"), price);
    EXPECT_EQ(site.requests().size(), 1u);
    // An hour past the day for which offers are kept.
    Run("clock +25h");
    EXPECT_EQ(Run("offers 2"), price);
    EXPECT_EQ(site.requests().size(), 2u);

    host().environment->Set(u"LicRenewLumoLinkSpecified", u"0");
    const auto heard = tuva::Make<Heard<OfferData>>();
    RequestHandle handle;
    // Calls the provider directly, because the console command passes an empty first argument. The
    // reserved characters must arrive percent-encoded, or they would split the query.
    ASSERT_EQ(
        Get<IAcquisitionOfferProvider>()->RequestRenewalOffer("a&b=#/", false, {}, {}, heard.get(), handle),
        tuva::sOk);
    EXPECT_EQ(handle->Wait(kForEver), tuva::sOk);
    EXPECT_THAT(site.requests().at(2).target, testing::EndsWith("&act-verdict=a%26b%3D%23%2F&soe=false"));
    EXPECT_EQ(Run("offers renew"), price);
}

TEST_F(CommerceTest, EndsEveryRequestWhenTheServerMisbehaves) {
    Start();
    LoopbackServer site("https://static.norvane.example");
    const auto heard = tuva::Make<Heard<ProductCatalog>>();
    // Sends a request, runs `meanwhile` while it is under way, waits for its end and returns what
    // the callback heard. The exchange empties the list for the next case. `Wait` gives `sOk` even
    // if the request failed; the failure goes to the callback.
    const auto endOf = [&](const std::function<void(RequestHandle&)>& meanwhile) {
        RequestHandle handle;
        EXPECT_EQ(Get<IProductCatalogProvider>()->RequestCatalog(heard.get(), handle), tuva::sOk);
        meanwhile(handle);
        EXPECT_EQ(handle->Wait(kForEver), tuva::sOk);
        return std::exchange(heard->results, {});
    };

    // Announces 2^40 bytes and could go on sending blanks, so the product has to give up by size.
    site.On("*",
            Reply{.length = 1ull << 40, .stream = [](std::uint64_t) { return std::string(1 << 16, ' '); }});
    EXPECT_THAT(endOf([](auto&) {}), ElementsAre(tuva::eFileIsTooBig));
    // Promises nine bytes but sends two and ends. The "{}" that arrives would parse as JSON, so
    // the error must come from the missing bytes.
    site.On("*", Reply{.length = 9, .stream = [](std::uint64_t at) { return std::string(at ? "" : "{}"); }});
    EXPECT_THAT(endOf([](auto&) {}), ElementsAre(network_services::eUnexpectedNetworkError));

    site.On("*", [&](auto&) { return site.Hold(), Reply(); });
    const auto whileSilent = [&](const std::function<void(RequestHandle&)>& action) {
        // Waits until the server holds the request, so that the action meets one that is waiting
        // for its reply and not one still connecting.
        return endOf([&](RequestHandle& handle) { site.AwaitHeld(), action(handle); });
    };
    EXPECT_THAT(whileSilent([&](auto&) { machine.clock().Advance(std::chrono::seconds(31)); }),
                ElementsAre(tuva::eOperationTimeout));
    site.Release();
    EXPECT_THAT(whileSilent([](auto& handle) { std::ignore = handle->Cancel(); }),
                ElementsAre(tuva::eOperationCancelled));
    site.Release();

    RequestHandle handle;
    ASSERT_EQ(Get<IProductCatalogProvider>()->RequestCatalog(heard.get(), handle), tuva::sOk);
    // The request goes on without its handle and still reaches the server. `Stop` then has to end
    // it, with a single result.
    handle.reset();
    site.AwaitHeld();
    Stop();
    EXPECT_THAT(heard->results, ElementsAre(tuva::eOperationCancelled));
}

TEST_F(CommerceTest, ContinuesTheCatalogRequestAfterAProxyLogin) {
    LoopbackServer proxy("http://gate.example:8080");
    proxy.On("*", [](const LoopbackServer::Request& request) {
        // Asks for a login first and refuses the server once credentials arrive, so the final
        // message can appear only if the request was repeated with them.
        return Reply{.status = request.headers.contains("proxy-authorization") ? 403 : 407};
    });
    Start();
    Run("proxy gate.example:8080");
    EXPECT_THAT(Run("catalog"), testing::AllOf(HasSubstr("The request is waiting for a proxy login.\n"),
                                               HasSubstr("requires a login")));
    EXPECT_THAT(Run("answer ann secret"), HasSubstr("catalog: the proxy blocks this server\n"));
}

// Makes the expected modules with the library itself. Version 4 has 17 + 4 * 4 = 33 modules a
// side; version 0 lets the library choose.
std::vector<std::uint8_t> Encode(const std::string& address, int version) {
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> symbol(
        QRcode_encodeString8bit(address.c_str(), version, QR_ECLEVEL_M), QRcode_free);
    std::vector<std::uint8_t> modules(symbol->data, symbol->data + symbol->width * symbol->width);
    // The library uses the higher bits for other purposes; bit 0 is the color.
    for (std::uint8_t& module : modules) module &= 1;
    return modules;
}

TEST_F(CommerceTest, DrawsTheAccountsQrCodeWhenThePortalProvidesIt) {
    struct Codes final : tuva::Implements<IQrCodeCallback> {
        result_t OnQrCode(const QrCode& code) override { return all.push_back(code), tuva::sOk; }
        std::vector<QrCode> all;
    };
    const auto codes = tuva::Make<Codes>();
    const auto acquire = [&] {
        EXPECT_EQ(Get<IQrCodeRequester>()->AcquireQrCode(codes.get(), 0), tuva::sOk);
        Settle();
        return std::exchange(codes->all, {});
    };
    // The static code also differs in its validity of 1800, where `QrCodeService` gives 600.
    const auto isStatic = ElementsAre(testing::FieldsAre(
        33u, testing::ElementsAreArray(Encode("https://www.norvane.example/vpn/mobile", 4)), 1800u));

    Start();
    EXPECT_THAT(acquire(), isStatic);
    const std::string drawn = Run("qr");
    // Four blocks of quiet zone, then the top of a finder pattern. Its row 0 is dark and its row 1
    // has five light modules, hence the five lower half blocks.
    EXPECT_THAT(drawn, HasSubstr("\n████ ▄▄▄▄▄ █"));
    Run("portal anonymous");
    EXPECT_EQ(Run("qr"), drawn);

    Run("portal logout");
    Run("portal login ann open-sesame");
    tuva::string8_t userId;
    ASSERT_EQ(host().Get<PortalClient>().GetUserId(userId), tuva::sOk);
    EXPECT_THAT(acquire().at(0).modules,
                testing::ElementsAreArray(
                    Encode("https://my.norvane.example/mobile?user=" + std::string(userId), 0)));
    // The account's longer address needs a code with more modules, so the drawing has more text.
    EXPECT_GT(Run("qr").size(), drawn.size());
    // Whether the portal refuses at once or fails later, the product must fall back to the static
    // code.
    for (const auto mood : {QrCodeService::Mood::RefusesAtOnce, QrCodeService::Mood::FailsLater}) {
        host().Get<QrCodeService>().mood = mood;
        EXPECT_THAT(acquire(), isStatic);
    }

    // The portal now takes a minute to answer, so the request is still open at `Stop`, which must
    // not bring a late code.
    host().Get<PortalServer>().Change([](PortalSetup& setup) { setup.answerMs = 60'000; });
    EXPECT_THAT(acquire(), testing::IsEmpty());
    Stop();
    EXPECT_THAT(codes->all, testing::IsEmpty());
}

}  // namespace
}  // namespace host
