/*
 * Converts stored values to the type a caller wants, and to text. Convert() tries the ordinary
 * conversion first. If that fails for a value from a document, FromText() parses the text and the
 * conversion runs again on the result. ToText() goes the other way.
 */
#include <charconv>

#include "tree.h"
#include "tuva/hex.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Returns an empty variant if the text is neither a number nor a bool.
variant_t ParseNumber(std::string_view text, VariantType wanted) {
    const auto end = text.data() + text.size();
    if (std::uint32_t code = 0; text.starts_with("0x")) {  // a result code
        const auto [rest, error] = std::from_chars(text.data() + 2, end, code, 16);
        // Text has to be used up completely, so "0x12z" is no number. "0xFFFFFFFF" gives -1 if
        // Int32 is wanted and 4294967295 otherwise.
        if (error != std::errc() || rest != end) return {};
        return wanted == VariantType::Int32 ? variant_t(static_cast<std::int32_t>(code)) : variant_t(code);
    }
    variant_t number;
    const auto take = [&]<class T>(T value) {
        const auto [rest, error] = std::from_chars(text.data(), end, value);
        if (error != std::errc() || rest != end) return false;
        number = value;
        return true;
    };
    if (text == "true" || text == "false") return text == "true";
    // The order keeps integers exact: "42" fits the signed type, "18446744073709551615" overflows
    // it and fits the unsigned one, and "1.5" is left for double.
    static_cast<void>(take(std::int64_t{}) || take(std::uint64_t{}) || take(double{}));
    return number;
}

// Converts a document's text for a caller that wants this type. Returns an empty variant on failure.
variant_t FromText(const variant_t& text, VariantType wanted) {
    const auto* narrow = text.Get<string8_t>();
    const auto* wide = text.Get<string16_t>();
    if (wanted == VariantType::Bytes && wide) {
        try {
            return DecodeHexText(*wide);
        } catch (const std::invalid_argument&) {
            return {};
        }
    }
    if (narrow) return ParseNumber(*narrow, wanted);
    return wide ? ParseNumber(text::Utf16ToUtf8(*wide), wanted) : variant_t();
}

}  // namespace

result_t Convert(const variant_t& value, bool document, variant_t& target) {
    // A null can't fill a target that has a definite type, so it is reported with the same code as
    // a missing value.
    if (value.type() == VariantType::Null && target.type() > VariantType::Null) return eFileNotFound;
    const result_t result = tuva::Convert(value, target);
    if (Succeeded(result) || !document) return result;
    const variant_t meant = FromText(value, target.baseType());
    // If the text can't be parsed either, the caller gets the error of the first attempt.
    return meant.IsEmpty() ? result : tuva::Convert(meant, target);
}

string8_t ValidText(std::string_view text) {
    string16_t checked;
    if (Succeeded(text::Utf8ToUtf16(text, checked))) return string8_t(text);
    string8_t valid;
    // Once the text has proved invalid, every non-ASCII byte is replaced, even in sequences that
    // were valid: a two-byte "é" becomes two replacement characters.
    for (const char c : text) c < 0 ? valid += "\uFFFD" : valid += c;
    return valid;
}

string8_t ToText(const variant_t& value) {
    if (const auto* text = value.Get<string8_t>()) return ValidText(*text);
    if (const auto* text = value.Get<string16_t>()) return text::Utf16ToUtf8(*text);
    if (const auto* bytes = value.Get<variant_t::Bytes>()) return ToLowerHexString(*bytes);
    if (const bool* flag = value.Get<bool>()) return *flag ? "true" : "false";
    // Large enough: a 64-bit integer takes at most 20 characters, and the shortest form of a
    // double at most 24.
    char text[32];
    // Types that neither branch below handles leave this at the start, which gives empty text.
    const char* end = text;
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        const T& held = *value.Get<T>();
        if constexpr (std::is_same_v<T, DateTime>) {
            end = std::to_chars(text, std::end(text), held.ticks()).ptr;
        } else if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
            end = std::to_chars(text, std::end(text), held).ptr;
        }
    });
    return string8_t(text, static_cast<std::size_t>(end - text));
}

}  // namespace host
