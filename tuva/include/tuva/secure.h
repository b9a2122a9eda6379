// Memory for passwords, keys, and other secrets, which is overwritten before it is freed.
#pragma once

#include <string.h>  // explicit_bzero

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace tuva {

// The compiler can't optimize this call away.
inline void Wipe(void* memory, std::size_t size) noexcept {
    if (size) explicit_bzero(memory, size);
}

template <class T>
struct WipingAllocator {
    using value_type = T;

    WipingAllocator() = default;
    template <class U>
    WipingAllocator(const WipingAllocator<U>&) {}

    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, std::size_t count) {
        Wipe(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }

    template <class U>
    bool operator==(const WipingAllocator<U>&) const {
        return true;
    }
};

// Use this for text, too: standard strings store short text in themselves, where no allocator wipes it.
template <class T>
using SecureVector = std::vector<T, WipingAllocator<T>>;
using SecureBytes = SecureVector<std::uint8_t>;

// Wipes any other container at the end of a scope.
template <class Container>
class WipeAtEnd {
public:
    explicit WipeAtEnd(Container& container) : container_(container) {}
    ~WipeAtEnd() { Wipe(container_.data(), container_.size() * sizeof(*container_.data())); }
    WipeAtEnd(const WipeAtEnd&) = delete;
    WipeAtEnd& operator=(const WipeAtEnd&) = delete;

private:
    Container& container_;
};

// Compares secrets or their hashes in a time that depends only on their lengths.
inline bool EqualSecrets(std::u16string_view a, std::u16string_view b) {
    if (a.size() != b.size()) return false;
    unsigned difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i) difference |= a[i] ^ b[i];
    return difference == 0;
}

}  // namespace tuva
