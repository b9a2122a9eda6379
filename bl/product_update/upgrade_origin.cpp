/*
 * Finds out from environment variables which product and version were here before, and derives
 * from this what is new for the user. GetUpgradeOrigin parses the variables once into a plain
 * value, which callers pass to the questions about the GDPR and the license notice. Those look up
 * the user's language in lists that each belong to a version, and compare that version with the
 * origin. Missing or malformed values lead to defaults rather than errors.
 */
#include "upgrade_origin.h"

#include <charconv>
#include <optional>

#include "bl/portal/identity.h"
#include "bl/product/locale_parts.h"
#include "bl/product/product_information.h"
#include "bl/product/product_locale.h"
#include "tuva/host/environment.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::product_update {

using namespace tuva;
using product_platform::LocaleParts;
using product_platform::ProductId;

namespace {

string16_t ReadVariable(IServiceLocator& locator, std::u16string_view placeholder) {
    return GetEnvironmentString(TryGet<IEnvironment>(locator).get(), placeholder);
}

// Accepts ASCII digits only and, unlike std::isdigit, depends on no locale and takes negative
// characters.
bool IsDigit(char letter) {
    return letter >= '0' && letter <= '9';
}
bool IsWord(char letter) {
    return IsDigit(letter) || (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
           letter == '_';
}

// Returns the first two numbers of a version such as "21.3.0.1".
std::optional<std::pair<std::uint32_t, std::uint32_t>> ReadVersion(std::string_view text) {
    const auto numbers = text::Split(text, ".");
    if (numbers.size() < 2) return std::nullopt;
    // Checks all the parts, although only two are used. "21.3.x" is therefore no version, and
    // neither is "21..3".
    for (const std::string_view number : numbers)
        if (number.empty() || !std::ranges::all_of(number, IsDigit)) return std::nullopt;
    const auto read = [](std::string_view number, std::uint32_t& value) {
        // Fails if the number doesn't fit into 32 bits, as with 4294967296.
        return std::from_chars(number.data(), number.data() + number.size(), value).ec == std::errc();
    };
    std::pair<std::uint32_t, std::uint32_t> version;
    if (!read(numbers[0], version.first) || !read(numbers[1], version.second)) return std::nullopt;
    return version;
}

// Reads the first "code;version;" in the text.
void ReadPreviousProduct(std::string_view text, UpgradeOrigin& origin) {
    const auto pieces = text::Split(text, ";");
    // Starts at 1, because a version needs a code before it, and stops before the last piece,
    // because a version must be followed by a semicolon.
    for (std::size_t i = 1; i + 1 < pieces.size(); ++i) {
        const auto version = ReadVersion(pieces[i]);
        const auto code =
            std::ranges::find_if_not(pieces[i - 1].rbegin(), pieces[i - 1].rend(), IsWord).base();
        if (!version || code == pieces[i - 1].end()) continue;
        // Set together with the version. If no pair matches, the origin keeps its defaults and
        // IsKnown returns false.
        origin.product = product_platform::ProductIdFromProductType({code, pieces[i - 1].end()});
        std::tie(origin.major, origin.minor) = *version;
        return;
    }
}

// A list of languages that have had a feature since a version.
struct LocaleListSince {
    // The variable with the languages, separated by semicolons. They must be in lower case,
    // because only the user's language is converted before the comparison.
    const char16_t* placeholder;
    std::uint32_t major, minor;
};
// Ordered from the oldest version to the newest. The first match counts, so a language in several
// lists gets the earliest version.
constexpr LocaleListSince kGdprCompliant[] = {{u"%LocsAreGDPRComplientSince2101%", 21, 1},
                                              {u"%LocsAreGDPRComplientSince2115%", 21, 15},
                                              {u"%LocsAreGDPRComplientSince2121%", 21, 21}};
constexpr LocaleListSince kSeparateEulaNotice[] = {{u"%LocsWithSeparateEulaNoticeSince2123%", 21, 23}};

// Returns the first list that contains the user's language, or null.
const LocaleListSince* FindUserLanguage(IServiceLocator& locator, ITracer* tracer,
                                        std::span<const LocaleListSince> lists) {
    const auto language =
        text::Cast<string16_t>(text::ToLowerAscii(GetLocalization(locator, tracer).language));
    const auto names = [&](const LocaleListSince& list) {
        const string16_t languages = ReadVariable(locator, list.placeholder);
        // An empty language never matches. Without this check, it could equal an empty piece, as
        // in an empty list.
        return !language.empty() && std::ranges::count(text::Split(languages, u";"), language) > 0;
    };
    const auto found = std::ranges::find_if(lists, names);
    // Points into the array that the caller passed, so that array must outlive the result. The
    // arrays above are static.
    return found == lists.end() ? nullptr : &*found;
}

}  // namespace

UpgradeOrigin GetUpgradeOrigin(IServiceLocator& locator, ITracer* tracer) {
    // Only the exact text "1" turns the GDPR flag on; a missing variable leaves it off.
    UpgradeOrigin origin{
        .scenario = text::LeadingNumber<std::uint32_t>(ReadVariable(locator, u"%TfuScenario%")),
        .useGdpr = ReadVariable(locator, u"%UseGDPR%") == u"1"};
    const string8_t previous = text::Utf16ToUtf8(ReadVariable(locator, u"%UpgradedFromProductVersion%"));
    TUVA_TRACE(tracer, 700) << "UpgradedFromProductVersion: " << previous;
    ReadPreviousProduct(previous, origin);
    return origin;
}

ProductId GetProductId(IServiceLocator& locator) {
    return product_platform::ProductIdFromProductType(ReadVariable(locator, u"%ProductType%"));
}

// Without the provider the answer is no.
bool UsesUnifiedAppId(IServiceLocator& locator) {
    const auto product = TryGet<IProductInformationProvider>(locator);
    return product && product->UseUnifiedAppId();
}

// Prefers the locale of the product's provider and reads the variable only if there is no
// provider.
Localization GetLocalization(IServiceLocator& locator, ITracer* tracer) {
    const auto locale = TryGet<IProductLocale>(locator);
    const string8_t text =
        locale ? locale->GetLocale() : text::Utf16ToUtf8(ReadVariable(locator, u"%Localization%"));
    const LocaleParts parts = text.empty() ? LocaleParts() : LocaleParts(text);
    constexpr std::size_t kCodeLength = 2;
    // Anything without a two-letter language is returned whole as the language, without a
    // customization. This includes an empty text, which is why callers must expect an empty
    // language.
    if (parts.language.size() != kCodeLength) {
        TUVA_TRACE(tracer, 300) << "Cannot split loc " << text;
        return {text, {}};
    }
    Localization localization{parts.language, parts.variant};
    // The order matters, because the result is compared with the lists: "sr", "Latn" and "RS" give
    // "sr-Latn-RS". The variant isn't part of it but becomes the customization.
    for (const string8_t& part : {parts.script, parts.region})
        if (!part.empty()) localization.language.append("-").append(part);
    TUVA_TRACE(tracer, 700) << "Lang: " << localization.language << ", cust: " << localization.customization;
    return localization;
}

// For a language since 21.15, an upgrade from 21.3 is a change and one from 21.15 is not. An
// unknown origin is 0.0 and so counts as earlier; IsKnown tells it apart.
bool IsGdprCompatibilityChanged(IServiceLocator& locator, ITracer* tracer, const UpgradeOrigin& origin) {
    const auto* const list = FindUserLanguage(locator, tracer, kGdprCompliant);
    const bool changed = list && origin.IsBefore(list->major, list->minor);
    TUVA_TRACE(tracer, 700) << "gdpr compatibility changed " << changed;
    return changed;
}

SeparateEulaNotice GetSeparateEulaNotice(IServiceLocator& locator, ITracer* tracer,
                                         const UpgradeOrigin& origin) {
    const auto* const list = FindUserLanguage(locator, tracer, kSeparateEulaNotice);
    // `introduced` implies `supported`. With the list since 21.23, coming from 21.22 sets both,
    // and coming from 21.23 sets only `supported`.
    const SeparateEulaNotice notice{.supported = list != nullptr,
                                    .introduced = list && origin.IsBefore(list->major, list->minor)};
    TUVA_TRACE(tracer, 700) << "got separate eula notice after upgrade: supported by loc: "
                            << notice.supported << ", introduced: " << notice.introduced;
    return notice;
}

// Any status except the two unregistered ones counts as connected. If the status can't be
// determined, the answer is no.
bool IsPortalConnected(IServiceLocator& locator, ITracer* tracer) {
    using enum tolk::ConnectionStatus;
    InterfacePtr<ITolkClientInfoProvider> portal;
    if (Failed(TUVA_TRY(tracer, GetInterfaceNoThrow(locator, portal)))) return false;
    tolk::ConnectionStatus status = Unregistered;
    return Succeeded(TUVA_TRY(tracer, portal->GetConnectionStatus(status))) && status != Unregistered &&
           status != Unregistering;
}

}  // namespace bl::product_update
