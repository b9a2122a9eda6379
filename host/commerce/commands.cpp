/*
 * Runs the console commands that ask the product for its catalog, its offers and a QR code, and
 * words the answers as lines of text. A command gets a provider from the host's locator, sends its
 * request with an answer object, and then waits on that object. The answer object is both the
 * callback that the product calls and the thing the console awaits, and it is created with the
 * function that formats its payload.
 */
#include "commands.h"

#include <charconv>
#include <iomanip>
#include <sstream>

#include "bl/commerce/acquisition_offers.h"
#include "bl/commerce/product_catalog.h"
#include "bl/commerce/qr_code.h"
#include "host/console/console.h"
#include "host/http/awaited.h"
#include "tuva/text.h"

namespace host::commerce {
namespace {

using namespace product_platform;
using http::Awaited;
using tuva::result_t;

// Limits the precision that the offer data may ask for, so that a huge value can't fill a line
// with digits.
constexpr std::uint32_t kMostDecimals = 8;
constexpr int kQuietZone = 4;  // light modules around a QR code

using Lines = std::vector<std::string>;

template <class Payload>
struct Answer final : tuva::Implements<IRequestCallback<Payload>>, Awaited<Payload> {
    using Awaited<Payload>::Awaited;
    result_t OnResult(const Payload& payload) override { return this->Set(tuva::sOk, payload); }
    result_t OnError(result_t error) override { return this->Set(error, {}); }
};

struct QrCodeAnswer final : tuva::Implements<IQrCodeCallback>, Awaited<QrCode> {
    using Awaited::Awaited;
    result_t OnQrCode(const QrCode& code) override { return Set(tuva::sOk, code); }
};

template <class Payload>
void Ask(Console& console, const char* command, Lines (*word)(const Payload&), const auto& request) {
    const auto answer = tuva::Make<Answer<Payload>>(console, command, word);
    RequestHandle handle;
    const result_t result = request(answer.get(), handle);
    // Must come before the general check, which would report the same result without the hint.
    Require(result != tuva::eNotSupported, "offers are turned off; \"help offers\" says how to turn them on");
    Require(result);
    answer->Await(console);
}

std::string WordTerm(TermType type, std::uint32_t duration) {
    // The type is used as an index, so its values must run from 0 to 3 in the order of these
    // letters. A duration of 6 with type 2 gives "6M".
    return std::to_string(duration) + "ZYMD"[static_cast<std::size_t>(type)];
}

std::string WordProduct(const CatalogProduct& product, const ProductCatalog& catalog) {
    std::ostringstream line;
    line << "  " << product.zurnProductCode;
    const auto record =
        std::ranges::find(catalog.registry, product.zurnProductCode, &CatalogRegistryRecord::zurnProductCode);
    // A product may have no registry record; its line then has just the code and the tags.
    if (record != catalog.registry.end()) {
        line << ' ' << record->tier;
        for (const CatalogTerm& term : record->terms) line << ' ' << WordTerm(term.type, term.duration);
    }
    for (const tuva::string8_t& tag : product.tags) line << " [" << tag << ']';
    return line.str();
}

std::string WordPrice(const OfferPriceOption& option, const PriceProto& price,
                      const DisplayRulesProto& rules) {
    std::ostringstream words;
    // With precision 2 a price of 9.5 reads "9.50"; a precision of 12 is cut to 8.
    words << std::fixed << std::setprecision(static_cast<int>(std::min(rules.precision, kMostDecimals)))
          << price.price << ' ' << tuva::text::Utf16ToUtf8(rules.symbol) << " for "
          << WordTerm(option.termType, option.termDuration) << ", quantity " << option.quantity;
    // A discount of zero is left out even if the rules allow discounts.
    if (rules.discount_allowed && price.discount_percentage)
        words << ", " << price.discount_percentage << "% off";
    return words.str();
}

Lines WordCatalog(const ProductCatalog& catalog) {
    if (catalog.schedule.products.empty()) return {"No products are on sale."};
    Lines lines{"On sale at " + std::string(catalog.schedule.estore) + ":"};
    for (const CatalogProduct& product : catalog.schedule.products)
        lines.push_back(WordProduct(product, catalog));
    return lines;
}

Lines WordOffers(const OfferData& data) {
    if (data.products.empty()) return {"No offers."};
    Lines lines;
    for (const ProductOffer& offer : data.products) {
        const std::string product = "Product " + std::to_string(offer.productCode) + ": ";
        // This doesn't skip the loops below: prices that the offer still holds are listed as well.
        if (!offer.hasActualPrices) lines.push_back(product + "no current price");
        for (const OfferPriceOption& option : offer.priceOptions)
            for (const PriceProto& price : option.prices)
                lines.push_back(product + WordPrice(option, price, data.displayRules));
    }
    return lines;
}

// Draws two rows of modules per line. Prints the light modules, because terminals are usually dark.
Lines DrawCode(const QrCode& code) {
    // Signed, because the coordinates below start at negative values in the quiet zone.
    const int size = static_cast<int>(code.size);
    // Everything outside the code counts as light, which draws the quiet zone. The bounds are
    // tested before the index is used.
    const auto isDark = [&](int x, int y) {
        return x >= 0 && x < size && y >= 0 && y < size && code.modules[y * size + x];
    };
    // The first index is the upper module and the second the lower one, 1 for dark. Two light
    // modules make a full block, two dark ones a blank.
    constexpr const char* kBlocks[2][2] = {{"█", "▀"}, {"▄", " "}};
    Lines lines;
    // For a size of 33, y runs from -4 to 36 and gives 21 lines. The lower row of the last line, y
    // = 37, is outside the code and comes out light.
    for (int y = -kQuietZone; y < size + kQuietZone; y += 2) {
        std::string& line = lines.emplace_back();
        for (int x = -kQuietZone; x < size + kQuietZone; ++x) line += kBlocks[isDark(x, y)][isDark(x, y + 1)];
    }
    return lines;
}

std::uint32_t ToProductCode(const std::string& word) {
    std::uint32_t code = 0;
    const char* const end = word.data() + word.size();
    const auto [rest, error] = std::from_chars(word.data(), end, code);
    // Parsing stops at the first character that is no digit, so "12x" fails on `rest`; an empty
    // word, a minus sign or a number above 32 bits fails on `error`.
    Require(error == std::errc() && rest == end, word + " isn't a product code");
    return code;
}

}  // namespace

void SayCatalog(Console& console, Arguments) {
    const auto provider = tuva::Get<IProductCatalogProvider>(*console.host.locator);
    Ask(console, "catalog", WordCatalog,
        [&](auto* callback, RequestHandle& handle) { return provider->RequestCatalog(callback, handle); });
}

void SayPurchaseOffers(Console& console, Arguments words) {
    tuva::vector_t<std::uint32_t> codes;
    // All words are parsed before anything is requested, so one bad code ends the command without
    // a request.
    for (const std::string& word : words) codes.push_back(ToProductCode(word));
    const auto provider = tuva::Get<IAcquisitionOfferProvider>(*console.host.locator);
    Ask(console, "offers", WordOffers, [&](auto* callback, RequestHandle& handle) {
        return provider->RequestPurchaseOffer(codes, {}, {}, {}, {}, {}, {}, callback, handle);
    });
}

void SayRenewalOffers(Console& console, Arguments) {
    const auto provider = tuva::Get<IAcquisitionOfferProvider>(*console.host.locator);
    Ask(console, "offers", WordOffers, [&](auto* callback, RequestHandle& handle) {
        return provider->RequestRenewalOffer({}, false, {}, {}, callback, handle);
    });
}

void DrawQrCode(Console& console, Arguments) {
    // Doesn't go through `Ask`, because the requester returns no handle and this callback has no
    // method for errors.
    const auto answer = tuva::Make<QrCodeAnswer>(console, "qr", DrawCode);
    Require(tuva::Get<IQrCodeRequester>(*console.host.locator)->AcquireQrCode(answer.get(), 0));
    answer->Await(console);
}

}  // namespace host::commerce
