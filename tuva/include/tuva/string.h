// Strings that can cross component boundaries, and their allocator.
//
// These are standard strings that can use the host's allocator. They work with all standard algorithms, and
// convert to std::string_view and std::u16string_view. Pass text as views.
#pragma once

#include <limits>
#include <new>
#include <string>
#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct IAllocator : IObject {
    static constexpr InterfaceId kIid{0x9CCA5603};
    virtual void* Allocate(std::size_t size) = 0;  // null if out of memory
    virtual void* Reallocate(void* memory, std::size_t size) = 0;
    virtual void Free(void* memory) = 0;
};

// Uses the host's allocator, or the process heap if `host` is null.
class abi_v1_allocator {
public:
    abi_v1_allocator() = default;
    explicit abi_v1_allocator(InterfacePtr<IAllocator> host) : host_(std::move(host)) {}

    void* allocate(std::size_t size) const;  // null if out of memory
    void deallocate(void* memory) const;
    const InterfacePtr<IAllocator>& host() const { return host_; }

    bool operator==(const abi_v1_allocator&) const = default;

private:
    InterfacePtr<IAllocator> host_;
};

void* AllocateOrThrow(const abi_v1_allocator& allocator, std::size_t size);

// For standard containers. Copied and moved containers keep the source's allocator.
template <class T>
struct StdAllocator {
    using value_type = T;
    using size_type = std::size_t;
    using propagate_on_container_copy_assignment = std::true_type;
    using propagate_on_container_move_assignment = std::true_type;
    using propagate_on_container_swap = std::true_type;

    StdAllocator() = default;
    StdAllocator(abi_v1_allocator source) : allocator(std::move(source)) {}
    template <class U>
    StdAllocator(const StdAllocator<U>& other) : allocator(other.allocator) {}

    T* allocate(std::size_t count) {
        if (count > std::numeric_limits<std::uint32_t>::max() / sizeof(T)) throw std::bad_alloc();
        return static_cast<T*>(AllocateOrThrow(allocator, count * sizeof(T)));
    }
    void deallocate(T* memory, std::size_t) { allocator.deallocate(memory); }

    template <class U>
    bool operator==(const StdAllocator<U>& other) const {
        return allocator == other.allocator;
    }

    abi_v1_allocator allocator;
};

template <class Char>
using basic_string_t = std::basic_string<Char, std::char_traits<Char>, StdAllocator<Char>>;

using string8_t = basic_string_t<char>;
using string16_t = basic_string_t<char16_t>;

}  // namespace tuva

extern template class std::basic_string<char, std::char_traits<char>, tuva::StdAllocator<char>>;
extern template class std::basic_string<char16_t, std::char_traits<char16_t>, tuva::StdAllocator<char16_t>>;
