/*
 * Parses an XML document that assigns report servers to products, and picks the server for one
 * product and one type of report. The constructor bounds the nesting with a scan of its own before
 * it runs the recursive parser. Each query then collects the matching products, narrows them to
 * the best version range, and draws one entry of the winner's report by weight. The candidates
 * point into the parsed document, so they must not outlive it.
 */
#include "dump_server_config.h"

#include <tinyxml.h>

#include <random>

#include "dump_names.h"
#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/version_info.h"

namespace bl::error_reports {
namespace {

constexpr int kDeepest = 100;
constexpr DumpServerVersion kEarliest{}, kLatest{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
constexpr std::size_t kEnd = std::string_view::npos;

// Skips the byte order mark and the declaration, which the parser doesn't need.
std::string_view WithoutDeclaration(std::string_view document) {
    if (document.starts_with("\xEF\xBB\xBF")) document.remove_prefix(3);
    const std::size_t begin = std::min(document.find('<'), document.size());
    if (!document.substr(begin).starts_with("<?xml")) return document;
    const std::size_t end = document.find("?>", begin);
    // An unterminated declaration leaves an empty view at the end of the document, whose `data()`
    // still points to the terminating null that the parser needs.
    return document.substr(end == document.npos ? document.size() : end + 2);
}

// Returns the end of a text or an attribute's value. Like the parser, treats "&#" and everything up to the
// next ";" as one character, even tags and quotes.
std::size_t FindEnd(std::string_view text, char end, std::size_t at) {
    // With a quote as the end, x&#34"y;z" ends at its second quote, because the first lies between
    // "&#" and ";". If the ";" is missing, there is no end, and the result is `kEnd`.
    const char stops[]{end, '&'};
    while ((at = text.find_first_of({stops, 2}, at)) != kEnd && text[at] != end)
        at = text.substr(at).starts_with("&#") ? text.find(';', at) : at + 1;
    return at;
}

// The parser recurses for each level. This follows the parser's rules, so that documents can't hide levels:
// everything except elements, comments, and text ends at the next ">". Any "<?" tag counts as too deep,
// because its end is hard to find, and no real document has one after the declaration.
bool GoesDeeperThan(int limit, std::string_view text) {
    int depth = 0;
    for (std::size_t at = FindEnd(text, '<', 0); at != kEnd && depth <= limit; at = FindEnd(text, '<', at)) {
        const std::string_view tag = text.substr(at);
        // Unsigned, because `isalpha` is undefined for negative values, and bytes from 0x7F up
        // have to count as the start of a name.
        const unsigned char first = tag.size() > 1 ? tag[1] : '\0';
        if (first == '?') return true;
        if (tag.starts_with("<!--")) {
            // Searches behind the opening, so that the dashes of "<!-->" don't count as the end,
            // too.
            at = text.find("-->", at + 4);
        } else if (tag.starts_with("<![CDATA[")) {
            at = text.find("]]>", at);
        } else if (first == '/' && depth > 0) {
            // Without the step forward, the next search would find the same "<" again. An end tag
            // at depth 0 takes the last branch, so surplus end tags can't make room for more
            // levels.
            --depth;
            ++at;
        } else if (std::isalpha(first) || first == '_' || first >= 0x7F) {
            // Jumps over quoted values, so that a ">" inside them doesn't end the tag. In <a
            // b="/>">, the tag ends at the last character, and the level counts.
            while ((at = text.find_first_of("\"'>", at)) != kEnd && text[at] != '>')
                if ((at = FindEnd(text, text[at], at + 1)) != kEnd) ++at;
            if (at != kEnd && text[at - 1] != '/') ++depth;
        } else {
            at = text.find('>', at);
        }
    }
    return depth > limit;
}

int ToInteger(std::string_view text) {
    return tuva::text::LeadingNumber<std::int32_t>(std::u16string(text.begin(), text.end()));
}

// Parts that the text lacks keep the given default: "21.3" becomes 21.3.0.0.0 with `kEarliest`,
// and 21.3.65535.65535.65535 with `kLatest`. Parts after the fifth are ignored.
DumpServerVersion ParseVersion(std::string_view text, DumpServerVersion version) {
    const auto numbers = tuva::text::Split(text, ".");
    for (std::size_t i = 0; i < std::min(numbers.size(), version.size()); ++i)
        version[i] = static_cast<std::uint16_t>(ToInteger(numbers[i]));
    return version;
}

std::string_view TextOf(const TiXmlElement& element, const char* attribute, std::string_view otherwise = {}) {
    const char* const text = element.Attribute(attribute);
    return text ? text : otherwise;
}

// A candidate with its version range, both ends included. A single "21.3" covers everything that
// starts with 21.3, and an element without a version fits each one.
class DumpServerProduct {
public:
    explicit DumpServerProduct(const TiXmlElement& element) : element_(&element) {
        const char* const range = element.Attribute("version");
        if (!range) return;
        const auto ends = tuva::text::Split(range, "-");
        minimum = ParseVersion(ends.front(), kEarliest);
        maximum = ParseVersion(ends.size() > 1 ? ends[1] : ends.front(), kLatest);
    }

    // A missing customization falls back to the product's own, so that such an element fits
    // regardless of it.
    bool Matches(const DumpServerProductDescription& product) const {
        return TextOf(*element_, "name") == product.name &&
               TextOf(*element_, "customization", product.customization) == product.customization &&
               minimum <= product.version && product.version <= maximum;
    }
    const TiXmlElement& element() const { return *element_; }

    DumpServerVersion minimum = kEarliest, maximum = kLatest;

private:
    // A pointer rather than a reference keeps candidates assignable, which `std::erase_if` needs.
    const TiXmlElement* element_;
};
using Products = std::vector<DumpServerProduct>;

// Removes products that don't fit. If none fits, keeps all and returns false.
bool KeepThose(Products& products, const std::function<bool(const DumpServerProduct&)>& fits) {
    // So a list that has candidates keeps at least one. `SelectBestProducts` and the later access
    // to the first product rely on this.
    if (std::ranges::none_of(products, fits)) return false;
    std::erase_if(products, [&](const DumpServerProduct& product) { return !fits(product); });
    return true;
}

using End = DumpServerVersion DumpServerProduct::*;

void KeepLongestPrefix(Products& products, End end, const DumpServerVersion& version) {
    for (std::size_t k = 0; k < version.size(); ++k)
        if (!KeepThose(products, [&](const auto& product) { return (product.*end)[k] == version[k]; }))
            return;
}

// Needs at least one candidate. For version 21.3 and the ranges 21.0-21.9, 21.2-21.9, and
// 21.2-21.4, the start 21.2 beats 21.0, then the end 21.4 beats 21.9. Equal ranges all stay, in
// document order.
void SelectBestProducts(Products& products, const DumpServerVersion& version) {
    const auto keepEqual = [&](End end, const DumpServerVersion best) {
        KeepThose(products, [&](const auto& product) { return product.*end == best; });
    };
    KeepLongestPrefix(products, &DumpServerProduct::minimum, version);
    keepEqual(&DumpServerProduct::minimum,
              std::ranges::max(products, {}, &DumpServerProduct::minimum).minimum);
    KeepLongestPrefix(products, &DumpServerProduct::maximum, version);
    keepEqual(&DumpServerProduct::maximum,
              std::ranges::min(products, {}, &DumpServerProduct::maximum).maximum);
}

// A null name visits each child element. A visit can't end the loop, so callers that want the
// first match must remember it.
template <class Visit>
void ForEachChild(const TiXmlElement& parent, const char* name, Visit visit) {
    for (const TiXmlElement* child = name ? parent.FirstChildElement(name) : parent.FirstChildElement();
         child; child = name ? child->NextSiblingElement(name) : child->NextSiblingElement())
        visit(*child);
}

// Returns 0 to 32767, the same number within a second.
int DrawNumber() {
    return static_cast<int>(
        std::mt19937(static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds()))() >> 17);
}

bool PickReportEntry(const TiXmlElement& report, tuva::string16_t& url) {
    std::int64_t total = 0;
    ForEachChild(report, nullptr, [&](const auto& entry) { total += ToInteger(TextOf(entry, "chance")); });
    // Without a positive total, there is nothing to draw, and a zero would break the modulo below.
    if (total <= 0) return false;

    // With the chances 1 and 3, the total is 4: a drawn 0 selects the first entry, and 1 to 3
    // select the second.
    const std::int64_t drawn = DrawNumber() % total;
    const TiXmlElement* chosen = nullptr;
    std::int64_t sum = 0;
    ForEachChild(report, nullptr, [&](const auto& entry) {
        sum += ToInteger(TextOf(entry, "chance"));
        if (!chosen && sum > drawn) chosen = &entry;
    });
    const char* const address = chosen ? chosen->Attribute("url") : nullptr;
    return address && Succeeded(tuva::text::Utf8ToUtf16(address, url));
}

const TiXmlElement* FindReport(const TiXmlElement& product, DumpServerReportType type) {
    constexpr std::string_view kTypes[] = {"product", "bsod", "setup"};
    const TiXmlElement* found = nullptr;
    ForEachChild(product, "Report", [&](const auto& report) {
        if (!found && TextOf(report, "type") == kTypes[static_cast<std::size_t>(type) - 1]) found = &report;
    });
    return found;
}

}  // namespace

DumpServerProductDescription DescribeProduct(std::u16string_view productVersion, std::u16string_view hotfix) {
    DumpServerProductDescription product;
    const tuva::string16_t prefix = DefaultDumpPrefix();
    std::ignore = tuva::text::WideToMultibyte(prefix.substr(0, prefix.find(u"PRIVATE")), product.name);

    tuva::Version version;
    tuva::Check(tuva::ParseFourPartVersion(productVersion, version) == 4);
    const char16_t letter = hotfix.empty() ? u'a' : tuva::text::ToLower(hotfix.front());
    const int fix = letter >= u'a' && letter <= u'z'   ? letter - u'a'
                    : letter >= u'0' && letter <= u'9' ? letter - u'0'
                                                       : 0;
    std::ranges::transform(
        std::array{version.Major, version.Minor, version.Build, version.Compilation, std::uint32_t(fix)},
        product.version.begin(), [](std::uint32_t number) { return static_cast<std::uint16_t>(number); });
    return product;
}

DumpServerConfig::DumpServerConfig(const std::string& document)
    : document_(std::make_unique<TiXmlDocument>()) {
    // In UTF-8, the parser trusts the length in a character's first byte. After an invalid character, it
    // would skip a tag, or read beyond the end.
    tuva::string16_t text;
    const bool isUtf8 = Succeeded(tuva::text::Utf8ToUtf16(document, text));
    const std::string_view content = WithoutDeclaration(document);  // null-terminated like `document`
    // Must come before `Parse`, whose recursion could otherwise exhaust the stack.
    tuva::Check(!GoesDeeperThan(kDeepest, content));
    document_->Parse(content.data(), nullptr, isUtf8 ? TIXML_ENCODING_UTF8 : TIXML_ENCODING_LEGACY);
    // A proxy, or a server under maintenance, responds with its own web page.
    const TiXmlElement* const root = document_->RootElement();
    if (document_->Error() || !root || tuva::text::EqualsIgnoreCase(std::string_view(root->Value()), "html"))
        throw tuva::RuntimeError() << "The dump server's configuration is damaged: "
                                   << document_->ErrorDesc();
}

// Defined here, because the header merely declares `TiXmlDocument`, and deleting it needs the
// complete type.
DumpServerConfig::~DumpServerConfig() = default;

tuva::result_t DumpServerConfig::CheckDumpServerConfig(const DumpServerProductDescription& product,
                                                       DumpServerReportType type,
                                                       tuva::string16_t& url) const {
    if (product.name.empty()) return tuva::eInvalidArgument;
    Products products;
    ForEachChild(*document_->RootElement(), "Product", [&](const auto& element) {
        if (DumpServerProduct candidate(element); candidate.Matches(product)) products.push_back(candidate);
    });
    if (products.empty()) return tuva::eNotFound;
    SelectBestProducts(products, product.version);
    // If the best product lacks this type of report, the other candidates aren't tried, and the
    // report counts as not wanted.
    const TiXmlElement* const report = FindReport(products.front().element(), type);
    return report && PickReportEntry(*report, url) ? tuva::sOk : tuva::eNotFound;
}

}  // namespace bl::error_reports
