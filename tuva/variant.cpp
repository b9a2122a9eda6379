#include "tuva/variant.h"

#include <algorithm>

namespace tuva {
namespace {

// Small integers become 32-bit integers, as in any expression.
using Number = std::variant<std::monostate, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, double>;

Number ToNumber(const variant_t& value) {
    Number number;
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_arithmetic_v<T>) number = +*value.Get<T>();
    });
    return number;
}

bool EqualNumbers(const Number& a, const Number& b) {
    return std::visit(
        []<class A, class B>(const A& x, const B& y) {
            if constexpr (std::is_same_v<A, std::monostate> || std::is_same_v<B, std::monostate>) {
                return false;
            } else {
                using Common = std::common_type_t<A, B>;
                return static_cast<Common>(x) == static_cast<Common>(y);
            }
        },
        a, b);
}

std::optional<variant_t::Range> ToBytes(const variant_t& value) {
    if (const auto* range = value.Get<variant_t::Range>()) return *range;
    if (const auto* bytes = value.Get<variant_t::Bytes>()) return variant_t::Range(*bytes);
    return std::nullopt;
}

template <class T>
bool SameValue(const variant_t& a, const variant_t& b) {
    return *a.Get<T>() == *b.Get<T>();
}

}  // namespace

variant_t::variant_t() = default;
variant_t::variant_t(std::string_view text) : variant_t(string8_t(text)) {}
variant_t::variant_t(std::u16string_view text) : variant_t(string16_t(text)) {}
variant_t::variant_t(const variant_t&) = default;
variant_t::variant_t(variant_t&& other) noexcept : value_(std::exchange(other.value_, {})) {}
variant_t& variant_t::operator=(const variant_t&) = default;
variant_t& variant_t::operator=(variant_t&& other) noexcept {
    value_ = std::exchange(other.value_, {});
    return *this;
}
variant_t::~variant_t() = default;

VariantType variant_t::type() const {
    const VariantType base = baseType();
    if (!std::holds_alternative<Reference>(value_)) return base;
    return static_cast<VariantType>(static_cast<std::uint32_t>(VariantType::Reference) |
                                    static_cast<std::uint32_t>(base));
}

VariantType variant_t::baseType() const {
    const auto* const reference = std::get_if<Reference>(&value_);
    const std::size_t index = reference ? reference->index : value_.index();
    return index == kIndexOf<Bytes> ? VariantType::Bytes : static_cast<VariantType>(index);
}

variant_t variant_t::FromAddress(const void* address, VariantType type) {
    if (type == VariantType::Null) return Null();
    variant_t value;
    VisitVariantType(type, [&]<class T>(std::type_identity<T>) { value = *static_cast<const T*>(address); });
    return value;
}

bool variant_t::operator==(const variant_t& other) const {
    const VariantType type = baseType();
    if (type >= VariantType::Bool && type <= VariantType::Double)
        return EqualNumbers(ToNumber(*this), ToNumber(other));
    if (const auto bytes = ToBytes(*this)) {
        const auto others = ToBytes(other);
        return others && std::ranges::equal(*bytes, *others);
    }
    if (type != other.baseType()) return false;
    switch (type) {
        case VariantType::DateTime:
            return SameValue<tuva::DateTime>(*this, other);
        case VariantType::Object:
            return SameValue<Object>(*this, other);
        case VariantType::String8:
            return SameValue<string8_t>(*this, other);
        case VariantType::String16:
            return SameValue<string16_t>(*this, other);
        case VariantType::Struct:
            return Get<any_struct_t>()->get() == other.Get<any_struct_t>()->get();
        default:
            return true;  // empty or null
    }
}

namespace trace {

TraceStream& Write(TraceStream& out, const variant_t& value) {
    if (const auto bytes = ToBytes(value)) {
        if (bytes->empty()) return out << "{empty}";
        constexpr char kDigits[] = "0123456789abcdef";
        for (const std::uint8_t byte : *bytes) {
            const char text[2] = {kDigits[byte >> 4], kDigits[byte & 15]};
            out << std::string_view(text, 2);
        }
        return out;
    }
    switch (value.baseType()) {
        case VariantType::Empty:
            return out << "{empty}";
        case VariantType::Null:
            return out << "{null}";
        case VariantType::Struct:
            return out << "{serializable structure}";
        case VariantType::DateTime:
            return out << value.Get<DateTime>()->ticks();
        case VariantType::Object:
            return out << value.Get<variant_t::Object>()->get();
        default:
            break;
    }
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, string8_t> ||
                      std::is_same_v<T, string16_t>)
            out << *value.Get<T>();
    });
    return out;
}

}  // namespace trace
}  // namespace tuva
