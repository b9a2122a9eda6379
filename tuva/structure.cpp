/*
 * Holds and compares structures whose type is known only at run time, through a SerObjDescriptor.
 * any_struct_t owns one instance, made by the descriptor's operations and freed through its
 * allocator. Equal walks the descriptor's fields and comes back to itself for structures nested in
 * fields, variants and containers. CheckedCast and GetSerObjDescriptor go by type id and throw
 * when nothing fits.
 */
#include "tuva/structure.h"

#include <cstring>

#include "tuva/service_locator.h"
#include "tuva/variant.h"

namespace tuva {

any_struct_t::any_struct_t(const SerObjDescriptor& descriptor, abi_v1_allocator allocator)
    : any_struct_t(anydescrptr_t{nullptr, &descriptor}, std::move(allocator)) {}

any_struct_t::any_struct_t(anydescrptr_t source, abi_v1_allocator allocator)
    : instance_(source.descriptor->operations->Create(source.object, allocator)),
      descriptor_(source.descriptor),
      allocator_(std::move(allocator)) {
    if (!instance_) throw std::bad_alloc();
}

void any_struct_t::reset() {
    if (!instance_) return;
    // Destroy needs the descriptor and leaves the memory itself to the allocator, so the pointers
    // are cleared last. A second reset() then returns at once.
    descriptor_->operations->Destroy(instance_);
    allocator_.deallocate(instance_);
    instance_ = nullptr;
    descriptor_ = nullptr;
}

void any_struct_t::swap(any_struct_t& other) noexcept {
    std::swap(instance_, other.instance_);
    std::swap(descriptor_, other.descriptor_);
    std::swap(allocator_, other.allocator_);
}

// The copy is finished before the swap, so a throwing Create leaves this object as it was, and
// copying from itself works. An empty source makes this object empty. The swap brings the copy's
// allocator along with its value.
void any_struct_t::CopyFrom(const any_struct_t& source, const abi_v1_allocator* allocator) {
    any_struct_t copy;
    if (source) copy = any_struct_t(source.view(), allocator ? *allocator : source.allocator_);
    swap(copy);
}

namespace {

// E is the caller's own type, so the throw doesn't slice a derived exception.
template <class E>
[[noreturn]] void ThrowWithType(E error, SerId id) {
    error.SetProperty("tuva.typeid", static_cast<std::uint32_t>(id));
    throw error;
}

template <class T>
bool SameAt(const void* a, const void* b) {
    return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

bool EqualVariants(const variant_t& a, const variant_t& b) {
    const auto* left = a.Get<any_struct_t>();
    const auto* right = b.Get<any_struct_t>();
    return left && right ? Equal(left->view(), right->view()) : a == b;
}

bool EqualValues(const SerObjFieldInfo& field, std::size_t size, const void* a, const void* b) {
    if (field.flags & kStructureField) return Equal({a, &field.structure()}, {b, &field.structure()});
    switch (static_cast<FieldType>(field.type)) {
        case FieldType::String8:
            return SameAt<string8_t>(a, b);
        case FieldType::String16:
            return SameAt<string16_t>(a, b);
        // Compared by value: 0.0 equals -0.0, and a NaN differs even from itself, where memcmp
        // would say the opposite.
        case FieldType::Double:
            return SameAt<double>(a, b);
        case FieldType::Variant:
            return EqualVariants(*static_cast<const variant_t*>(a), *static_cast<const variant_t*>(b));
        case FieldType::AnyStruct:
            return Equal(static_cast<const any_struct_t*>(a)->view(),
                         static_cast<const any_struct_t*>(b)->view());
        default:
            // Only these plain values use size. For a container item it is the element size, not
            // the size of the field.
            return std::memcmp(a, b, size) == 0;
    }
}

bool EqualFields(const SerObjFieldInfo& field, const void* a, const void* b) {
    if (!field.container) return EqualValues(field, field.size, a, b);
    std::size_t sizeA = 0, sizeB = 0;
    Check(field.container->GetSize(a, &sizeA));
    Check(field.container->GetSize(b, &sizeB));
    // Different lengths settle it before an item is fetched. Items are then compared by position,
    // so their order matters.
    if (sizeA != sizeB) return false;
    for (std::size_t i = 0; i < sizeA; ++i) {
        void *itemA, *itemB;
        Check(field.container->GetItem(const_cast<void*>(a), i, &itemA));
        Check(field.container->GetItem(const_cast<void*>(b), i, &itemB));
        if (!EqualValues(field, field.container->GetElementSize(), itemA, itemB)) return false;
    }
    return true;
}

}  // namespace

bool Equal(anydescrptr_t a, anydescrptr_t b) {
    // Must come before the descriptors are read. Two nulls are equal whatever their types, and a
    // null never equals an object.
    if (!a.object || !b.object) return a.object == b.object;
    if (a.descriptor->id != b.descriptor->id) return false;
    for (const SerObjFieldInfo& field : a.descriptor->fields)
        if (!EqualFields(field, static_cast<const char*>(a.object) + field.offset,
                         static_cast<const char*>(b.object) + field.offset))
            return false;
    return true;
}

void* CheckedCast(const any_struct_t& structure, SerId expected) {
    if (structure.GetSerId() == expected) return structure.get();
    ThrowWithType(exception("Containted serializable doesn`t match the requested one"), structure.GetSerId());
}

const SerObjDescriptor& GetSerObjDescriptor(IServiceLocator& locator, SerId id) {
    const SerObjDescriptor* descriptor = nullptr;
    const auto first = TryGet<IMetaInfoProvider>(locator);
    // A provider that is absent, fails or succeeds with a null descriptor is passed over for
    // IMetaInfoProviderEx.
    if (first && Succeeded(first->GetMetaInfo(id, &descriptor)) && descriptor) return *descriptor;

    InterfacePtr<IMetaInfoProviderEx> second;
    const result_t found = GetInterfaceNoThrow(locator, second);
    if (Failed(found)) {
        exception error("No meta info provider");
        error.SetProperty("tuva.result", static_cast<std::int32_t>(found));
        throw error;
    }
    const result_t known = second->GetMetaInfo(id, &descriptor);
    if (Succeeded(known) && descriptor) return *descriptor;
    exception error("This structure is not registered at meta info provider");
    // Success with a null descriptor is reported as eNotFound, so the property never shows a
    // success code.
    error.SetProperty("tuva.result", static_cast<std::int32_t>(Failed(known) ? known : eNotFound));
    ThrowWithType(std::move(error), id);
}

}  // namespace tuva
