#pragma once

#include <memory>

#include "winapi/memory.h"

namespace winapi {

struct MemoryStore;

class Memory {
public:
    Memory();

    void SetWorkingSet(SIZE_T bytes);  // reported for every process
    void SetFreePages(SIZE_T pages);   // physical pages that can still be allocated
    // Changes a byte of an allocated page, as failing memory does.
    void Damage(ULONG_PTR page, SIZE_T offset);

    MemoryStore& store() { return *store_; }

private:
    std::shared_ptr<MemoryStore> store_;
};

}  // namespace winapi
