/*
 * Converts between UTF-8 and UTF-16 and folds case for comparisons. Both conversions go through
 * code points and let half of a surrogate pair survive a round trip, since Windows names may
 * contain one. The comparisons fold one UTF-16 unit at a time, so `EqualNoCase` and `NoCaseLess`
 * agree on which texts are equal.
 */
#include "text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cwctype>

namespace winapi {
namespace {

// The plain "C" locale converts only ASCII letters.
locale_t CaseLocale() {
    // Created once, on first use, and kept until the process ends.
    static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return locale;
}

// Writes the high bits first, six per following byte: 0xE9 becomes C3 A9. Halves of surrogate
// pairs aren't rejected and take three bytes.
void AppendUtf8(std::string& out, char32_t c) {
    if (c < 0x80) {
        out += static_cast<char>(c);
    } else if (c < 0x800) {
        out += static_cast<char>(0xC0 | (c >> 6));
        out += static_cast<char>(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
        out += static_cast<char>(0xE0 | (c >> 12));
        out += static_cast<char>(0x80 | ((c >> 6) & 0x3F));
        out += static_cast<char>(0x80 | (c & 0x3F));
    } else {
        out += static_cast<char>(0xF0 | (c >> 18));
        out += static_cast<char>(0x80 | ((c >> 12) & 0x3F));
        out += static_cast<char>(0x80 | ((c >> 6) & 0x3F));
        out += static_cast<char>(0x80 | (c & 0x3F));
    }
}

}  // namespace

std::string ToUtf8(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t c = text[i];
        const bool pair = (c & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        // Each half carries ten bits: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. The
        // increment skips the second half. A half without its partner is encoded alone.
        if (pair) c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
        AppendUtf8(out, c);
    }
    return out;
}

std::u16string ToUtf16(std::string_view text) {
    std::u16string out;
    out.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        // The smallest code point for each number of following bytes. It rejects overlong forms:
        // C0 AF would decode to 0x2F, which is below 0x80.
        constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
        const auto lead = static_cast<unsigned char>(text[i]);
        const std::size_t more = lead < 0xC0 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
        // Keeps the payload bits of the first byte: the mask is 0x1F, 0x0F or 0x07 for one, two or
        // three following bytes.
        char32_t c = more == 0 ? lead : lead & (0x3F >> more);
        std::size_t k = 1;
        // Stops at the end of the text or at the first byte that doesn't continue the sequence,
        // which leaves `k <= more` as the sign of a cut one.
        for (; k <= more && i + k < text.size() && (text[i + k] & 0xC0) == 0x80; ++k)
            c = (c << 6) | (text[i + k] & 0x3F);
        // The bytes after an invalid one may be valid.
        if ((lead >= 0x80 && more == 0) || k <= more || c < kSmallest[more] || c > 0x10FFFF) {
            out += u'\xFFFD';
            ++i;
            continue;
        }
        i += more + 1;
        // Reverses the sum in `ToUtf8`: 0x1F600 leaves 0xF600, whose upper bits 0x3D give D83D and
        // lower bits 0x200 give DE00.
        if (c >= 0x10000) {
            out += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
            out += static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
        } else {
            out += static_cast<char16_t>(c);
        }
    }
    return out;
}

// Accepts only decimal digits that fill the whole text. Empty text, a sign, a space, "12a" and
// 4294967296 give no number.
std::optional<std::uint32_t> ParseNumber(std::string_view digits) {
    std::uint32_t number;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
    return error == std::errc() && end == digits.end() ? std::optional(number) : std::nullopt;
}

// Folds to upper case, which also settles the order: "a" counts as 0x41 and sorts before "_",
// 0x5F. ASCII skips the slower locale lookup.
char16_t FoldCase(char16_t unit) {
    if (unit < 0x80) return unit >= u'a' && unit <= u'z' ? static_cast<char16_t>(unit - 32) : unit;
    return static_cast<char16_t>(towupper_l(unit, CaseLocale()));
}

std::u16string FoldCase(std::u16string_view text) {
    std::u16string out(text);
    for (auto& unit : out) unit = FoldCase(unit);
    return out;
}

bool EqualNoCase(std::u16string_view a, std::u16string_view b) {
    // Texts of different lengths are unequal, and equal units skip the folding.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char16_t x, char16_t y) { return x == y || FoldCase(x) == FoldCase(y); });
}

bool NoCaseLess::operator()(std::u16string_view a, std::u16string_view b) const {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [](char16_t x, char16_t y) { return FoldCase(x) < FoldCase(y); });
}

}  // namespace winapi
