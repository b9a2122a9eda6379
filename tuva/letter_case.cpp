/*
 * Changes and compares letter case one unit at a time, so text keeps its length. ASCII units take
 * a short path without the locale; other UTF-16 units go through one shared locale. The functions
 * for 8-bit text treat only ASCII letters as having a case.
 */
#include "tuva/letter_case.h"

#include <algorithm>
#include <clocale>
#include <cwctype>

namespace tuva::text {
namespace {

// In the plain "C" locale, only ASCII letters have a case.
locale_t CaseLocale() {
    // Created on first use and kept until the process ends, since later calls share it.
    static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return locale;
}

bool SameLetter(char16_t a, char16_t b) {
    // Comparing capitals makes both small sigmas equal, as they share one capital.
    return a == b || ToUpper(a) == ToUpper(b);
}

signed char Folded(char c) {
    return static_cast<signed char>(ToLowerAscii(c));
}

}  // namespace

char16_t ToUpper(char16_t unit) {
    if (unit < 0x80) return ToUpperAscii(unit);
    return static_cast<char16_t>(towupper_l(unit, CaseLocale()));
}

char16_t ToLower(char16_t unit) {
    if (unit < 0x80) return ToLowerAscii(unit);
    return static_cast<char16_t>(towlower_l(unit, CaseLocale()));
}

string16_t ToUpper(string16_t text) {
    for (char16_t& unit : text) unit = ToUpper(unit);
    return text;
}

void ToLowerInPlace(string16_t& text) {
    std::ranges::transform(text, text.begin(), [](char16_t unit) { return ToLower(unit); });
}

bool EqualsIgnoreCase(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b, SameLetter);
}

bool StartsWithIgnoreCase(std::u16string_view text, std::u16string_view prefix) {
    // A text shorter than the prefix stays shorter after substr, so the lengths differ and the
    // result is false.
    return EqualsIgnoreCase(text.substr(0, prefix.size()), prefix);
}

bool ContainsIgnoreCase(std::u16string_view text, std::u16string_view part) {
    // An empty part needs its own test, because search returns an empty range for it, just as for
    // no match.
    return part.empty() || !std::ranges::search(text, part, SameLetter).empty();
}

string8_t ToUpperAscii(std::string_view text) {
    string8_t upper(text);
    for (char& c : upper) c = ToUpperAscii(c);
    return upper;
}

string8_t ToLowerAscii(std::string_view text) {
    string8_t lower(text);
    for (char& c : lower) c = ToLowerAscii(c);
    return lower;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, Folded, Folded);
}

}  // namespace tuva::text
