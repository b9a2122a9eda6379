/*
 * Memory comes from the host if there is one and from malloc otherwise. deallocate makes the same
 * choice, so a block must go back through an allocator with the same host.
 */
#include "tuva/string.h"

#include <cstdlib>

template class std::basic_string<char, std::char_traits<char>, tuva::StdAllocator<char>>;
template class std::basic_string<char16_t, std::char_traits<char16_t>, tuva::StdAllocator<char16_t>>;

namespace tuva {

void* abi_v1_allocator::allocate(std::size_t size) const {
    return host_ ? host_->Allocate(size) : std::malloc(size);
}

void abi_v1_allocator::deallocate(void* memory) const {
    if (host_) {
        host_->Free(memory);
    } else {
        std::free(memory);
    }
}

void* AllocateOrThrow(const abi_v1_allocator& allocator, std::size_t size) {
    void* const memory = allocator.allocate(size);
    // malloc may return null for size 0 too.
    if (!memory) throw std::bad_alloc();
    return memory;
}

}  // namespace tuva
