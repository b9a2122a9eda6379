#include "tuva/text.h"

#include <algorithm>
#include <charconv>
#include <typeinfo>

#include "tuva/utf8.h"

namespace tuva {
namespace text {
namespace {

constexpr char32_t kInvalid = 0xFFFFFFFF;

bool IsHighSurrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xD800;
}
bool IsLowSurrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xDC00;
}
char32_t Combine(char16_t high, char16_t low) {
    return 0x10000 + ((high & 0x3FFu) << 10) + (low & 0x3FF);
}

// Removes one code point from the text and returns it. Rejects overlong forms, which could hide a separator,
// but accepts surrogates of three bytes, because Utf16ToUtf8 writes them.
char32_t DecodeUtf8(std::string_view& text) {
    const auto lead = static_cast<unsigned char>(text.front());
    text.remove_prefix(1);
    if (lead < 0x80) return lead;
    const int more = lead >= 0xF8 ? -1 : lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : lead >= 0xC0 ? 1 : -1;
    if (more < 0 || text.size() < static_cast<std::size_t>(more)) return kInvalid;
    char32_t c = lead & (0x3F >> more);
    for (int i = 0; i < more; ++i) {
        const auto next = static_cast<unsigned char>(text[i]);
        if ((next & 0xC0) != 0x80) return kInvalid;
        c = (c << 6) | (next & 0x3F);
    }
    text.remove_prefix(more);
    constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
    return c < kSmallest[more] || c > 0x10FFFF ? kInvalid : c;
}

template <class Units>
void AppendUtf16(Units& units, char32_t c) {
    if (c < 0x10000) return units.push_back(static_cast<char16_t>(c));
    units.push_back(static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10)));
    units.push_back(static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF)));
}

template <class Text>
std::vector<Text> SplitText(Text text, Text separators, Separators count) {
    std::vector<Text> pieces;
    for (;;) {
        const std::size_t end = text.find_first_of(separators);
        pieces.push_back(text.substr(0, end));
        if (end == Text::npos) return pieces;
        text.remove_prefix(end + 1);
        if (count == Separators::Runs)
            text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
    }
}

}  // namespace

std::vector<std::string_view> Split(std::string_view text, std::string_view separators, Separators count) {
    return SplitText(text, separators, count);
}
std::vector<std::u16string_view> Split(std::u16string_view text, std::u16string_view separators,
                                       Separators count) {
    return SplitText(text, separators, count);
}

result_t Utf8ToUtf16(std::string_view text, string16_t& out) {
    string16_t result(out.get_allocator());
    result.reserve(text.size());
    while (!text.empty()) {
        const char32_t c = DecodeUtf8(text);
        if (c == kInvalid) return eInvalidArgument;
        AppendUtf16(result, c);
    }
    out = std::move(result);
    return sOk;
}

string16_t DecodeUtf8OrBytes(std::string_view text) {
    string16_t decoded;
    if (Failed(Utf8ToUtf16(text, decoded)))
        for (const unsigned char byte : text) decoded += byte;
    return decoded;
}

SecureVector<char16_t> DecodeUtf8Leniently(std::string_view bytes) {
    SecureVector<char16_t> units;
    units.reserve(bytes.size());
    while (!bytes.empty()) {
        const char32_t c = DecodeUtf8(bytes);
        AppendUtf16(units, c == kInvalid ? 0xFFFD : c);
    }
    return units;
}

std::int64_t LeadingInteger(std::u16string_view text) {
    constexpr std::int64_t kBeyondAll = std::int64_t{1} << 40;
    text.remove_prefix(std::min(text.find_first_not_of(u" \t\n\v\f\r"), text.size()));
    const bool negative = text.starts_with(u'-');
    if (negative || text.starts_with(u'+')) text.remove_prefix(1);
    std::int64_t number = 0;
    for (const char16_t unit : text) {
        if (unit < u'0' || unit > u'9') break;
        number = std::min(kBeyondAll, 10 * number + (unit - u'0'));
    }
    return negative ? -number : number;
}

int EncodeUtf8(char32_t c, char* out) {
    const auto tail = [&](int shift) { return static_cast<char>(0x80 | ((c >> shift) & 0x3F)); };
    if (c < 0x80) {
        out[0] = static_cast<char>(c);
        return 1;
    }
    if (c < 0x800) {
        out[0] = static_cast<char>(0xC0 | (c >> 6));
        out[1] = tail(0);
        return 2;
    }
    if (c < 0x10000) {
        out[0] = static_cast<char>(0xE0 | (c >> 12));
        out[1] = tail(6);
        out[2] = tail(0);
        return 3;
    }
    if (c > 0x10FFFF) return 0;
    out[0] = static_cast<char>(0xF0 | (c >> 18));
    out[1] = tail(12);
    out[2] = tail(6);
    out[3] = tail(0);
    return 4;
}

result_t WideToMultibyte(std::u16string_view text, string8_t& out) {
    if (std::any_of(text.begin(), text.end(), [](char16_t unit) { return unit > 0xFF; }))
        return eInvalidArgument;
    out.assign(text.begin(), text.end());
    return sOk;
}

string8_t Utf16ToUtf8(std::u16string_view text) {
    string8_t out;
    out.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t c = text[i];
        if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
            c = Combine(text[i], text[i + 1]);
            ++i;
        }
        char bytes[4];
        out.append(bytes, EncodeUtf8(c, bytes));
    }
    return out;
}

char32_t Utf16CharConverter::Decode() {
    const char16_t unit = rest_.front();
    rest_.remove_prefix(1);
    if (!IsHighSurrogate(unit)) return IsLowSurrogate(unit) ? 0xFFFD : unit;
    if (rest_.empty() || !IsLowSurrogate(rest_.front())) return 0xFFFD;
    const char16_t low = rest_.front();
    rest_.remove_prefix(1);
    return Combine(unit, low);
}

template <>
string16_t Cast<string16_t>(std::string_view text) {
    string16_t out;
    if (Failed(Utf8ToUtf16(text, out))) throw std::bad_cast();
    return out;
}
template <>
string8_t Cast<string8_t>(std::u16string_view text) {
    return Utf16ToUtf8(text);
}

}  // namespace text

namespace {

void AppendPadded(string8_t& out, std::string_view prefix, std::string_view text, const FormatSpec& spec) {
    const std::size_t length = prefix.size() + text.size();
    const std::size_t pad = spec.width > length ? spec.width - length : 0;
    if (spec.align == FormatSpec::Align::Right) out.append(pad, spec.fill);
    out.append(prefix);
    if (spec.align == FormatSpec::Align::Internal) out.append(pad, spec.fill);
    out.append(text);
    if (spec.align == FormatSpec::Align::Left) out.append(pad, spec.fill);
}

}  // namespace

void Append(string8_t& out, std::string_view text, const FormatSpec& spec) {
    if (spec.precision >= 0) text = text.substr(0, spec.precision);
    AppendPadded(out, {}, text, spec);
}

void AppendNumber(string8_t& out, std::uint64_t magnitude, bool negative, const FormatSpec& spec) {
    char digits[64];
    const auto end = std::to_chars(digits, digits + sizeof(digits), magnitude, spec.base).ptr;
    std::string_view prefix = negative ? "-" : "";
    if (spec.showbase && spec.base == 16) prefix = "0x";
    if (spec.showbase && spec.base == 8) prefix = "0";
    AppendPadded(out, prefix, {digits, end}, spec);
}

}  // namespace tuva
