// The tagged value that settings and stored values travel in.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <variant>

#include "tuva/structure.h"

namespace tuva {

enum class VariantType : std::uint32_t {
    Empty = 0,
    Null = 1,
    Bool = 2,
    Int8 = 3,
    Int16 = 4,
    Int32 = 5,
    Int64 = 6,
    UInt8 = 7,
    UInt16 = 8,
    UInt32 = 9,
    UInt64 = 10,
    Double = 11,
    DateTime = 12,
    Object = 13,
    String8 = 14,
    String16 = 15,
    Range = 16,
    Struct = 17,
    Bytes = 0x1007,
    Reference = 0x4000,  // added to the type of the variable that it refers to
};

// Calls visit(std::type_identity<T>()) with the type behind a code; false for empty, null and what is no
// type.
template <class Visitor>
bool VisitVariantType(VariantType type, Visitor visit);

namespace detail {
template <class T, class Variant>
inline constexpr std::size_t kIndexOf = std::variant_npos;
template <class T, class... Alternatives>
    requires(std::is_same_v<T, Alternatives> || ...)
inline constexpr std::size_t kIndexOf<T, std::variant<Alternatives...>> = [] {
    constexpr bool kSame[] = {std::is_same_v<T, Alternatives>...};
    return static_cast<std::size_t>(std::ranges::find(kSame, true) - kSame);
}();
}  // namespace detail

class variant_t {
public:
    struct Null {
        bool operator==(const Null&) const = default;
    };
    using Object = InterfacePtr<IObject>;
    using Range = std::span<const std::uint8_t>;  // bytes of somebody else
    using Bytes = vector_t<std::uint8_t>;

private:
    struct Reference {
        void* variable;
        std::size_t index;  // of its type among the values
    };
    // In the order of the type codes.
    using Values =
        std::variant<std::monostate, Null, bool, std::int8_t, std::int16_t, std::int32_t, std::int64_t,
                     std::uint8_t, std::uint16_t, std::uint32_t, std::uint64_t, double, DateTime, Object,
                     string8_t, string16_t, Range, any_struct_t, Bytes, Reference>;
    template <class T>
    static constexpr std::size_t kIndexOf = detail::kIndexOf<T, Values>;

public:
    // Not inline: they take the compiler a second in each source.
    variant_t();
    template <class T>
        requires(kIndexOf<std::remove_cvref_t<T>> != std::variant_npos)
    variant_t(T&& value) : value_(std::in_place_type<std::remove_cvref_t<T>>, std::forward<T>(value)) {}
    variant_t(std::string_view text);
    variant_t(std::u16string_view text);
    variant_t(const char* text) : variant_t(std::string_view(text)) {}
    variant_t(const char16_t* text) : variant_t(std::u16string_view(text)) {}

    variant_t(const variant_t&);
    variant_t(variant_t&& other) noexcept;
    variant_t& operator=(const variant_t&);
    variant_t& operator=(variant_t&& other) noexcept;
    ~variant_t();

    // Refers to the caller's variable: an operation reads it, or writes its answer into it.
    template <class T>
        requires(kIndexOf<T> != std::variant_npos)
    static variant_t Ref(T& variable) {
        return Reference{&variable, kIndexOf<T>};
    }
    // The value of that type found at an address; empty for a number that is no type.
    static variant_t FromAddress(const void* address, VariantType type);

    VariantType type() const;      // with VariantType::Reference for a reference
    VariantType baseType() const;  // of the variable that a reference refers to
    bool IsEmpty() const { return baseType() == VariantType::Empty; }

    // The value, or the variable that it refers to; null for another type.
    template <class T>
    const T* Get() const {
        if (const T* own = std::get_if<T>(&value_)) return own;
        const auto* const reference = std::get_if<Reference>(&value_);
        return reference && reference->index == kIndexOf<T> ? static_cast<const T*>(reference->variable)
                                                            : nullptr;
    }
    template <class T>
    T* Get() {
        return const_cast<T*>(std::as_const(*this).Get<T>());
    }

    // Numbers are compared by value under the usual conversions, texts and bytes by their content.
    bool operator==(const variant_t& other) const;

private:
    Values value_;
};

template <class Visitor>
bool VisitVariantType(VariantType type, Visitor visit) {
    const auto with = [&]<class T>(std::type_identity<T> held) { return visit(held), true; };
    switch (type) {
        case VariantType::Bool:
            return with(std::type_identity<bool>());
        case VariantType::Int8:
            return with(std::type_identity<std::int8_t>());
        case VariantType::Int16:
            return with(std::type_identity<std::int16_t>());
        case VariantType::Int32:
            return with(std::type_identity<std::int32_t>());
        case VariantType::Int64:
            return with(std::type_identity<std::int64_t>());
        case VariantType::UInt8:
            return with(std::type_identity<std::uint8_t>());
        case VariantType::UInt16:
            return with(std::type_identity<std::uint16_t>());
        case VariantType::UInt32:
            return with(std::type_identity<std::uint32_t>());
        case VariantType::UInt64:
            return with(std::type_identity<std::uint64_t>());
        case VariantType::Double:
            return with(std::type_identity<double>());
        case VariantType::DateTime:
            return with(std::type_identity<DateTime>());
        case VariantType::Object:
            return with(std::type_identity<variant_t::Object>());
        case VariantType::String8:
            return with(std::type_identity<string8_t>());
        case VariantType::String16:
            return with(std::type_identity<string16_t>());
        case VariantType::Range:
            return with(std::type_identity<variant_t::Range>());
        case VariantType::Struct:
            return with(std::type_identity<any_struct_t>());
        case VariantType::Bytes:
            return with(std::type_identity<variant_t::Bytes>());
        default:
            return false;
    }
}

// Puts a value into `target`. An empty target takes it as it is, any other one keeps its type: numbers, times
// and texts convert, and 0x8000005D tells that the value does not fit.
result_t Convert(const variant_t& value, variant_t& target);

namespace trace {
// Numbers in the stream's base, bytes as hexadecimal digits, "{empty}", "{null}" or "{serializable
// structure}".
TraceStream& Write(TraceStream& out, const variant_t& value);
template <std::same_as<variant_t> Value>  // nothing else turns into a variant here
TraceStream& operator<<(TraceStream& out, const Value& value) {
    return Write(out, value);
}
}  // namespace trace
}  // namespace tuva
