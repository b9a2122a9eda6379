/*
 * Converts values between the types that a variant can hold. Convert takes the wanted type from
 * the target and passes it to As, which uses the held value as it is or goes through the widest
 * number type or the other text encoding. Text is read as a number or as hex bytes only when the
 * document flag is set. ToText and ParseNumber go to and from plain text.
 */
#include <charconv>
#include <cmath>

#include "tree.h"
#include "tuva/hex.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Signed, unsigned or broken: what a number of any type can be without loss.
using Number = std::variant<std::int64_t, std::uint64_t, double>;

// ParseNumber never returns text, so the inner call passes false and the recursion ends after one
// step. A bool counts as unsigned, and a type without a branch leaves the result empty.
std::optional<Number> ToNumber(const variant_t& value, bool document) {
    std::optional<Number> number;
    VisitVariantType(value.type(), [&]<class T>(std::type_identity<T>) {
        const T& held = *value.Get<T>();
        if constexpr (std::is_same_v<T, DateTime>) {
            number = held.ticks();
        } else if constexpr (std::is_same_v<T, double>) {
            number = held;
        } else if constexpr (std::is_integral_v<T>) {
            number = static_cast<std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>>(held);
        } else if constexpr (std::is_same_v<T, string8_t>) {
            if (document) number = ToNumber(ParseNumber(held), false);
        } else if constexpr (std::is_same_v<T, string16_t>) {
            if (document) number = ToNumber(ParseNumber(text::Utf16ToUtf8(held)), false);
        }
    });
    return number;
}

// A value out of range gives nothing instead of wrapping: 300 doesn't fit std::uint8_t, and -1
// fits no unsigned type. std::in_range doesn't accept bool, so bool has its own branch, which
// takes only 0 and 1.
template <class T, std::integral N>
std::optional<T> Fit(N number) {
    if constexpr (std::is_same_v<T, bool>) {
        return number == 0 || number == 1 ? std::optional<bool>(number == 1) : std::nullopt;
    } else if constexpr (std::is_same_v<T, double>) {
        return static_cast<double>(number);
    } else {
        return std::in_range<T>(number) ? std::optional<T>(static_cast<T>(number)) : std::nullopt;
    }
}

template <class T>
std::optional<T> Fit(double number) {
    if constexpr (std::is_same_v<T, double>) return number;
    constexpr double kLimit = 9223372036854775808.0;
    // The negated test also refuses NaN. The upper limit, 2^63, is itself excluded because the
    // cast below couldn't hold it. So 2.0 goes on as 2, while 2.5 is refused.
    if (!(number >= -kLimit && number < kLimit) || std::trunc(number) != number) return std::nullopt;
    return Fit<T>(static_cast<std::int64_t>(number));
}

template <class T>
std::optional<T> OtherText(const variant_t& value) {
    const auto* narrow = value.Get<string8_t>();
    const auto* wide = value.Get<string16_t>();
    if constexpr (std::is_same_v<T, string8_t>) {
        return wide ? std::optional(text::Utf16ToUtf8(*wide)) : std::nullopt;
    } else {
        string16_t text;
        return narrow && Succeeded(text::Utf8ToUtf16(*narrow, text)) ? std::optional(text) : std::nullopt;
    }
}

std::optional<variant_t::Bytes> ToBytes(const variant_t& value) {
    const auto* wide = value.Get<string16_t>();
    if (!wide) return std::nullopt;
    try {
        return DecodeHexText(*wide);
    } catch (const std::invalid_argument&) {
        return std::nullopt;
    }
}

template <class T>
std::optional<T> As(const variant_t& value, bool document) {
    if (const T* held = value.Get<T>()) return *held;
    if constexpr (std::is_same_v<T, string8_t> || std::is_same_v<T, string16_t>) {
        return OtherText<T>(value);
    } else if constexpr (std::is_same_v<T, variant_t::Bytes>) {
        return document ? ToBytes(value) : std::nullopt;
    } else if constexpr (std::is_same_v<T, DateTime>) {
        // A date is rebuilt from its ticks, so Fit refuses a negative or fractional number.
        const auto ticks = As<std::uint64_t>(value, document);
        return ticks ? std::optional(DateTime(*ticks)) : std::nullopt;
    } else if constexpr (std::is_arithmetic_v<T>) {
        const auto number = ToNumber(value, document);
        return number ? std::visit([](auto n) { return Fit<T>(n); }, *number) : std::nullopt;
    } else {
        return std::nullopt;
    }
}

}  // namespace

result_t Convert(const variant_t& value, bool document, variant_t& target) {
    if (target.type() <= VariantType::Null) {
        target = value;
        return sOk;
    }
    if (value.type() == VariantType::Null) return eFileNotFound;
    result_t result = eInvalidType;
    VisitVariantType(target.baseType(), [&]<class T>(std::type_identity<T>) {
        auto converted = As<T>(value, document);
        // The target keeps its old value when the conversion fails.
        if (!converted) return;
        *target.Get<T>() = std::move(*converted);
        result = sOk;
    });
    return result;
}

variant_t ParseNumber(std::string_view text) {
    variant_t number;
    const auto take = [&]<class T>(T value) {
        const auto end = text.data() + text.size();
        // The whole text must be used up: for "1e3" the integer attempts stop at the "e", and the
        // attempt with double gives 1000.
        const auto [rest, error] = std::from_chars(text.data(), end, value);
        if (error != std::errc() || rest != end) return false;
        number = value;
        return true;
    };
    if (text == "true" || text == "false") return text == "true";
    // The order keeps integers exact: 12 becomes signed, 18446744073709551615 overflows that and
    // becomes unsigned, and only the rest becomes a double. If nothing matches, the variant stays
    // empty.
    static_cast<void>(take(std::int64_t{}) || take(std::uint64_t{}) || take(double{}));
    return number;
}

string8_t ValidText(std::string_view text) {
    string16_t checked;
    if (Succeeded(text::Utf8ToUtf16(text, checked))) return string8_t(text);
    string8_t valid;
    for (const char c : text) c < 0 ? valid += "\uFFFD" : valid += c;
    return valid;
}

string8_t ToText(const variant_t& value) {
    if (const auto* text = value.Get<string8_t>()) return ValidText(*text);
    if (const auto* text = value.Get<string16_t>()) return text::Utf16ToUtf8(*text);
    if (const auto* bytes = value.Get<variant_t::Bytes>()) return ToLowerHexString(*bytes);
    // Must come before ToNumber, which would turn a flag into 1 or 0.
    if (const bool* flag = value.Get<bool>()) return *flag ? "true" : "false";
    const auto number = ToNumber(value, false);
    if (!number) return {};
    // Enough for the longest result, such as the 24 characters of -1.7976931348623157e+308.
    // to_chars adds no final zero, so the returned pointer marks the end.
    char text[32];
    const auto write = [&](auto n) { return std::to_chars(text, text + sizeof(text), n).ptr; };
    return string8_t(text, std::visit(write, *number));
}

}  // namespace host
