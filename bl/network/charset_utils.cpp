/*
 * Extracts the character set name from a Content-Type header or from the meta tags of an HTML
 * page. Both readers work on views of the input and copy only the result. The header reader cuts
 * at the next semicolon, while the page reader searches a lower-case copy and takes the value from
 * the original.
 */
#include "bl/network/charset_utils.h"

#include <algorithm>

#include "tuva/letter_case.h"

namespace charset_utils {
namespace {

constexpr std::string_view kBlanks = " \t\n\v\f\r";
constexpr std::size_t kNone = std::string_view::npos;

std::string_view TrimLeft(std::string_view text) {
    // Text of blanks only gives npos, which min turns into the full size, so the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text;
}

// Reads `= value` or `= "value"`. Returns an empty text for anything else.
std::string_view ReadValue(std::string_view text) {
    text = TrimLeft(text);
    if (!text.starts_with('=')) return {};
    text = TrimLeft(text.substr(1));
    const bool quoted = text.starts_with('"');
    text.remove_prefix(quoted);
    const std::size_t end = std::min(text.find_first_of(" \t\n\v\f\r;>\""), text.size());
    // An opening quote needs a closing one right after the value. Without an opening quote, a
    // quote just ends the value, as in content="text/html; charset=utf-8".
    return quoted && !text.substr(end).starts_with('"') ? std::string_view() : text.substr(0, end);
}

}  // namespace

std::string GetCharsetFromContentType(std::string_view contentType) {
    constexpr std::string_view kName = "charset=";
    const std::size_t found = contentType.find(kName);
    if (found == kNone) return {};
    std::string_view value = contentType.substr(found + kName.size());
    value = TrimLeft(value.substr(0, value.find(';')));
    // For blanks only, npos + 1 is 0, which gives an empty text.
    return std::string(tuva::text::ToLowerAscii(value.substr(0, value.find_last_not_of(kBlanks) + 1)));
}

std::string GetCharsetFromHtmlMeta(std::string_view page) {
    constexpr std::string_view kTag = "<meta", kName = "charset";
    // Lowering ASCII letters keeps the length, so positions in the copy also fit `page`.
    const tuva::string8_t lower = tuva::text::ToLowerAscii(page);
    for (std::size_t tag = 0; (tag = lower.find(kTag, tag)) != kNone;) {
        tag += kTag.size();
        // Skips longer tag names such as <metadata.
        if (tag == lower.size() || kBlanks.find(lower[tag]) == kNone) continue;
        const std::size_t begin = tag + 1;
        tag = lower.find('>', begin);
        if (tag == kNone) return {};
        // Take the last `charset` with a value: earlier ones may only be part of a text.
        const std::string_view attributes = std::string_view(lower).substr(begin, tag - begin);
        for (std::size_t name = attributes.rfind(kName); name != kNone;
             name = attributes.substr(0, name).rfind(kName)) {
            const std::size_t after = name + kName.size();
            const auto value = ReadValue(page.substr(begin + after, attributes.size() - after));
            if (!value.empty()) return std::string(value);
        }
    }
    return {};
}

}  // namespace charset_utils
