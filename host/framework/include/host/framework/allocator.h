#pragma once

#include <cstdlib>

#include "tuva/string.h"

namespace host {

class Allocator final : public tuva::Implements<tuva::IAllocator> {
public:
    void* Allocate(std::size_t size) override { return std::malloc(size); }
    void* Reallocate(void*, std::size_t) override { return nullptr; }
    void Free(void* memory) override { std::free(memory); }
};

}  // namespace host
