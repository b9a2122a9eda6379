#include "physical_memory_block.h"

#include <algorithm>

#include "tuva/windows/process.h"
#include "winapi/processes.h"
#include "winapi/system.h"

namespace bl::system {

using namespace winapi;

std::unique_ptr<PhysicalMemoryBlock> PhysicalMemoryBlock::Allocate(std::uint32_t pattern) {
    if (Failed(tuva::windows::EnableProcessPrivilege(u"SeLockMemoryPrivilege"))) return nullptr;
    SYSTEM_INFO system{};
    GetSystemInfo(&system);
    const ULONG_PTR wanted = (kSize - 1 + system.dwPageSize) / system.dwPageSize;

    // The destructor releases everything that was allocated by then.
    std::unique_ptr<PhysicalMemoryBlock> block(new PhysicalMemoryBlock());
    block->pages_.resize(wanted);
    ULONG_PTR granted = wanted;
    if (!AllocateUserPhysicalPages(GetCurrentProcess(), &granted, block->pages_.data())) granted = 0;
    block->pages_.resize(granted);
    if (granted != wanted) return nullptr;

    block->words_ =
        static_cast<std::uint32_t*>(VirtualAlloc(nullptr, kSize, MEM_RESERVE | MEM_PHYSICAL, PAGE_READWRITE));
    if (!block->words_ || block->Map().empty()) return nullptr;
    std::fill_n(block->words_, kSize / sizeof(*block->words_), pattern);
    block->Unmap();
    return block;
}

PhysicalMemoryBlock::~PhysicalMemoryBlock() {
    Unmap();
    if (words_) VirtualFree(words_, 0, MEM_RELEASE);
    if (ULONG_PTR count = pages_.size()) FreeUserPhysicalPages(GetCurrentProcess(), &count, pages_.data());
}

std::span<const std::uint32_t> PhysicalMemoryBlock::Map() {
    if (!mapped_) mapped_ = MapUserPhysicalPages(words_, pages_.size(), pages_.data());
    return {words_, mapped_ ? kSize / sizeof(*words_) : 0};
}

void PhysicalMemoryBlock::Unmap() {
    if (mapped_) mapped_ = !MapUserPhysicalPages(words_, pages_.size(), nullptr);
}

}  // namespace bl::system
