#include <cmath>

#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/variant.h"

namespace tuva {
namespace {

// Holds a number of any type without loss.
using Number = std::variant<std::int64_t, std::uint64_t, double>;

std::optional<Number> ToNumber(const variant_t& value) {
    std::optional<Number> number;
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        const T& held = *value.Get<T>();
        if constexpr (std::is_same_v<T, DateTime>) {
            number = held.ticks();
        } else if constexpr (std::is_same_v<T, double>) {
            number = held;
        } else if constexpr (std::is_integral_v<T>) {
            number = static_cast<std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>>(held);
        }
    });
    return number;
}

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

template <class T>
std::optional<T> As(const variant_t& value) {
    if (const T* held = value.Get<T>()) return *held;
    if constexpr (std::is_same_v<T, string8_t> || std::is_same_v<T, string16_t>) {
        return OtherText<T>(value);
    } else if constexpr (std::is_same_v<T, DateTime>) {
        const auto ticks = As<std::uint64_t>(value);
        return ticks ? std::optional(DateTime(*ticks)) : std::nullopt;
    } else if constexpr (std::is_arithmetic_v<T>) {
        const auto number = ToNumber(value);
        return number ? std::visit([](auto n) { return Fit<T>(n); }, *number) : std::nullopt;
    } else {
        return std::nullopt;
    }
}

}  // namespace

result_t Convert(const variant_t& value, variant_t& target) {
    if (target.type() <= VariantType::Null) {
        target = value;
        return sOk;
    }
    result_t result = eInvalidType;
    VisitVariantType(target.baseType(), [&]<class T>(std::type_identity<T>) {
        auto converted = As<T>(value);
        if (!converted) return;
        *target.Get<T>() = std::move(*converted);
        result = sOk;
    });
    return result;
}

}  // namespace tuva
