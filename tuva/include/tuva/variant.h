// A value of any of the framework's types, for settings and stored values.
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
    Reference = 0x4000,  // added to the type of the referenced variable
};

// Calls visit(std::type_identity<T>()) with the type for a code. Returns false for Empty, Null, and unknown
// codes.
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
    using Range = std::span<const std::uint8_t>;  // bytes that the variant doesn't own
    using Bytes = vector_t<std::uint8_t>;

private:
    struct Reference {
        void* variable;
        std::size_t index;  // of the variable's type in `Values`
    };
    // In the order of the type codes.
    using Values =
        std::variant<std::monostate, Null, bool, std::int8_t, std::int16_t, std::int32_t, std::int64_t,
                     std::uint8_t, std::uint16_t, std::uint32_t, std::uint64_t, double, DateTime, Object,
                     string8_t, string16_t, Range, any_struct_t, Bytes, Reference>;
    template <class T>
    static constexpr std::size_t kIndexOf = detail::kIndexOf<T, Values>;

public:
    // Not inline: that would add a second of compile time to each source file.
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

    // Refers to the caller's variable, which operations read or write.
    template <class T>
        requires(kIndexOf<T> != std::variant_npos)
    static variant_t Ref(T& variable) {
        return Reference{&variable, kIndexOf<T>};
    }
    // Returns the value at `address`, which must have this type. Empty for unknown types.
    static variant_t FromAddress(const void* address, VariantType type);

    VariantType type() const;      // includes VariantType::Reference for a reference
    VariantType baseType() const;  // for a reference, the type of its variable
    bool IsEmpty() const { return baseType() == VariantType::Empty; }

    // Returns the value or the referenced variable, or null if it has another type.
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

    // Compares numbers after the usual conversions, and text and bytes by content.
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

// Assigns `value` to `target`. An empty or null target takes over the type. Others keep theirs: numbers and
// times are converted to each other, and so are both kinds of text. Returns 0x8000005D if the value doesn't
// fit.
result_t Convert(const variant_t& value, variant_t& target);

namespace trace {
// Prints numbers in the stream's base and bytes in hexadecimal, or "{empty}", "{null}", or "{serializable
// structure}".
TraceStream& Write(TraceStream& out, const variant_t& value);
template <std::same_as<variant_t> Value>  // prevents implicit conversions to variant_t
TraceStream& operator<<(TraceStream& out, const Value& value) {
    return Write(out, value);
}
}  // namespace trace
}  // namespace tuva
