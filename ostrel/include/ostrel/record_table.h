// Creates descriptions of records from their declarations. Include it where you define a table of records:
//
//   constexpr auto kRecords = ost::RecordsOf<AclRule, PasswordAccount>();
#pragma once

#include <array>

#include "ostrel/members.h"
#include "ostrel/record_info.h"
#include "ostrel/string.h"

namespace ost {
namespace detail {

using Bytes = tuva::vector_t<std::uint8_t>;

template <class T>
struct Marks {
    static constexpr bool kSecret = false, kPath = false, kUnread = false;
    using Value = T;
};
template <class T>
struct Marks<Secret<T>> : Marks<T> {
    static constexpr bool kSecret = true;
};
template <class T>
struct Marks<Path<T>> : Marks<T> {
    static constexpr bool kPath = true;
};
template <class T>
struct Marks<Unread<T>> : Marks<T> {
    static constexpr bool kUnread = true;
};

template <class T>
constexpr ValueType TypeOf() {
    if constexpr (std::is_enum_v<T>) return TypeOf<std::underlying_type_t<T>>();
    if constexpr (std::is_same_v<T, std::uint8_t>) return ValueType::UInt8;
    if constexpr (std::is_same_v<T, std::uint16_t>) return ValueType::UInt16;
    if constexpr (std::is_same_v<T, std::uint32_t>) return ValueType::UInt32;
    if constexpr (std::is_same_v<T, std::uint64_t>) return ValueType::UInt64;
    if constexpr (std::is_same_v<T, std::int32_t>) return ValueType::Int32;
    if constexpr (std::is_same_v<T, std::int64_t>) return ValueType::Int64;
    if constexpr (std::is_same_v<T, bool>) return ValueType::Bool;
    if constexpr (std::is_same_v<T, Bytes>) return ValueType::Bytes;
    if constexpr (std::is_same_v<T, String>) return ValueType::String;
    if constexpr (std::is_same_v<T, tuva::string16_t>) return ValueType::String16;
    if constexpr (std::is_same_v<T, tuva::string8_t>) return ValueType::String8;
    if constexpr (std::is_same_v<T, SerializablePtr>) return ValueType::FirstRecord;
    if constexpr (std::is_same_v<T, NamedRecordPtr>) return ValueType::NamedRecord;
    if constexpr (std::is_base_of_v<Serializable, T>)
        return ValueType{static_cast<std::uint32_t>(T::kTypeId)};
}

template <class T>
void DescribeValue(FieldInfo& field) {
    using Value = typename Marks<T>::Value;
    field.type = TypeOf<Value>();
    field.secret = Marks<T>::kSecret;
    if (Marks<T>::kPath) field.flags |= kPathField;
    if constexpr (std::is_base_of_v<SerializablePtr, Value>) field.flags |= kHeldField;
    if constexpr (std::is_base_of_v<Serializable, Value>) field.record = &InfoOf<Value>;
}

// Records have the same address as their Serializable base, so offsets and elements work with both.
template <class Self, class Member>
FieldInfo Describe(const Self& sample, const tuva::Field<Self, Member>& member) {
    FieldInfo field{};
    field.name = member.name;
    field.offset = reinterpret_cast<const char*>(&(sample.*member.member)) -
                   reinterpret_cast<const char*>(static_cast<const Serializable*>(&sample));
    if (Marks<Member>::kUnread) field.flags |= kUnreadField;
    using Value = typename Marks<Member>::Value;
    if constexpr (tuva::detail::IsVector<Value>::value && !std::is_same_v<Value, Bytes>) {
        DescribeValue<typename Value::value_type>(field);
        field.flags |= kVectorField;
        field.elements = tuva::detail::ContainerOps<Value>::Instance();
    } else {
        DescribeValue<Member>(field);
    }
    return field;
}

template <class T>
constexpr bool kHasBase = !std::is_same_v<typename T::BaseRecord, Serializable>;

template <class T>
auto DescribeAll() {
    const T sample;
    return std::apply(
        [&](const auto&... members) {
            std::array<FieldInfo, sizeof...(members) + kHasBase<T>> fields{};
            FieldInfo* next = fields.data();
            if constexpr (kHasBase<T>) {
                DescribeValue<typename T::BaseRecord>(*next);
                next->name = "";
                next++->flags = kBaseField;
            }
            ((*next++ = Describe(sample, members)), ...);
            return fields;
        },
        T::Fields());
}

}  // namespace detail

template <class T>
const RecordInfo& InfoOf() {
    static const auto fields = detail::DescribeAll<T>();
    static const RecordInfo info{T::kTypeId, T::kSerName, fields,
                                 []() -> std::unique_ptr<Serializable> { return std::make_unique<T>(); }};
    return info;
}

template <class... T>
constexpr std::array<const RecordInfo& (*)(), sizeof...(T)> RecordsOf() {
    return {&InfoOf<T>...};
}

}  // namespace ost
