// Creates descriptors from record declarations. Include tuva/structure.h instead.
#pragma once

#include "tuva/structure.h"

namespace tuva {

class variant_t;

namespace detail {

template <class T>
struct IsVector : std::false_type {};
template <class T>
struct IsVector<vector_t<T>> : std::true_type {};
template <class T>
struct IsOptional : std::false_type {};
template <class T>
struct IsOptional<std::optional<T>> : std::true_type {};
template <class T>
struct IsArray : std::false_type {};
template <class T, std::size_t N>
struct IsArray<std::array<T, N>> : std::true_type {};

template <class T>
constexpr std::uint32_t TypeCode() {
    if constexpr (Serializable<T>) {
        return static_cast<std::uint32_t>(T::kSerId);
    } else if constexpr (std::is_enum_v<T>) {
        return TypeCode<std::underlying_type_t<T>>();
    } else {
        constexpr auto code = [] {
            if constexpr (std::is_same_v<T, bool>) return FieldType::Bool;
            if constexpr (std::is_same_v<T, std::int8_t>) return FieldType::Int8;
            if constexpr (std::is_same_v<T, std::int16_t>) return FieldType::Int16;
            if constexpr (std::is_same_v<T, std::int32_t>) return FieldType::Int32;
            if constexpr (std::is_same_v<T, std::int64_t>) return FieldType::Int64;
            if constexpr (std::is_same_v<T, std::uint8_t>) return FieldType::UInt8;
            if constexpr (std::is_same_v<T, std::uint16_t>) return FieldType::UInt16;
            if constexpr (std::is_same_v<T, std::uint32_t>) return FieldType::UInt32;
            if constexpr (std::is_same_v<T, std::uint64_t>) return FieldType::UInt64;
            if constexpr (std::is_same_v<T, double>) return FieldType::Double;
            if constexpr (std::is_same_v<T, DateTime>) return FieldType::DateTime;
            if constexpr (std::is_same_v<T, string8_t>) return FieldType::String8;
            if constexpr (std::is_same_v<T, string16_t>) return FieldType::String16;
            if constexpr (std::is_same_v<T, variant_t>) return FieldType::Variant;
            if constexpr (std::is_same_v<T, any_struct_t>) return FieldType::AnyStruct;
        }();
        return static_cast<std::uint32_t>(code);
    }
}

template <class Container>
struct ContainerOps final : SerObjContainerOps {
    using Element = typename Container::value_type;

    result_t Resize(void* container, std::size_t size) const override {
        if (!container) return eInvalidArgument;
        auto& elements = *static_cast<Container*>(container);
        try {
            if constexpr (IsVector<Container>::value) {
                elements.resize(size);
            } else if constexpr (IsOptional<Container>::value) {
                if (size > 1) return eInvalidArgument;
                if (size == 0) elements.reset();
                if (size == 1 && !elements) elements.emplace();
            } else if (size != elements.size()) {
                return eInvalidArgument;
            }
            return sOk;
        } catch (...) {
            return eOutOfMemory;
        }
    }
    result_t GetSize(const void* container, std::size_t* size) const override {
        if (!container || !size) return eInvalidArgument;
        *size = Size(*static_cast<const Container*>(container));
        return sOk;
    }
    result_t GetItem(void* container, std::size_t index, void** item) const override {
        if (!container || !item) return eInvalidArgument;
        auto& elements = *static_cast<Container*>(container);
        if (index >= Size(elements)) return eInvalidArgument;
        if constexpr (IsOptional<Container>::value) {
            *item = &*elements;
        } else {
            *item = &elements[index];
        }
        return sOk;
    }
    const SerObjDescriptor* GetElementDescriptor() const override {
        if constexpr (Serializable<Element>) return &DescriptorOf<Element>();
        return nullptr;
    }
    std::size_t GetElementSize() const override { return sizeof(Element); }

    static std::size_t Size(const Container& elements) {
        if constexpr (IsOptional<Container>::value) {
            return elements.has_value();
        } else {
            return elements.size();
        }
    }
    static const SerObjContainerOps* Instance() {
        static constexpr ContainerOps operations;
        return &operations;
    }
};

template <class T>
struct TypeOps final : SerObjTypeOps {
    void Construct(void* storage, const void* source) const override {
        if (source) {
            new (storage) T(*static_cast<const T*>(source));
        } else {
            new (storage) T();
        }
    }
    void* Create(const void* source, const abi_v1_allocator& allocator) const override {
        void* const storage = allocator.allocate(sizeof(T));
        if (!storage) return nullptr;
        try {
            Construct(storage, source);
        } catch (...) {
            allocator.deallocate(storage);
            throw;
        }
        return storage;
    }
    void Destroy(void* object) const override { static_cast<T*>(object)->~T(); }
    void Copy(const void* source, void* destination) const override {
        *static_cast<T*>(destination) = *static_cast<const T*>(source);
    }
    bool Move(void* source, void* destination) const override {
        *static_cast<T*>(destination) = std::move(*static_cast<T*>(source));
        return true;
    }
};

// `Owner` is `Record` or one of its base classes.
template <class Record, class Owner, class Member>
SerObjFieldInfo Describe(const Record& sample, const Field<Owner, Member>& field) {
    const auto offset = static_cast<std::size_t>(reinterpret_cast<const char*>(&(sample.*field.member)) -
                                                 reinterpret_cast<const char*>(&sample));
    SerObjFieldInfo info{0, field.name, 0, offset, sizeof(Member), nullptr};
    const auto element = [&]<class T>(std::type_identity<T>) {
        info.type = TypeCode<T>();
        if constexpr (Serializable<T>) {
            info.flags |= kStructureField;
            info.structure = &DescriptorOf<T>;
        }
    };
    if constexpr (IsVector<Member>::value || IsOptional<Member>::value || IsArray<Member>::value) {
        info.flags |= IsVector<Member>::value     ? kVectorField
                      : IsOptional<Member>::value ? kOptionalField
                                                  : kArrayField;
        info.container = ContainerOps<Member>::Instance();
        element(std::type_identity<typename Member::value_type>());
    } else {
        element(std::type_identity<Member>());
    }
    return info;
}

}  // namespace detail

template <Serializable T>
const SerObjDescriptor& DescriptorOf() {
    static constexpr detail::TypeOps<T> operations;
    static const auto fields = [] {
        const T sample{};
        return std::apply(
            [&](const auto&... field) {
                return std::array<SerObjFieldInfo, sizeof...(field)>{detail::Describe(sample, field)...};
            },
            T::Fields());
    }();
    static const SerObjDescriptor descriptor{T::kSerId, T::kSerName, sizeof(T), fields, &operations};
    return descriptor;
}

}  // namespace tuva
