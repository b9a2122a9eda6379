// Pages that stay in the same physical memory. They are out of the process's reach but for the moments in
// which they are mapped: what changes them in between is the machine, and no stray pointer.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "winapi/memory.h"

namespace bl::system {

class PhysicalMemoryBlock {
public:
    static constexpr std::size_t kSize = 0x20000;

    // Null when the system doesn't grant it.
    static std::unique_ptr<PhysicalMemoryBlock> Allocate(std::uint32_t pattern);
    ~PhysicalMemoryBlock();

    std::span<const std::uint32_t> Map();  // empty when that fails
    void Unmap();

private:
    PhysicalMemoryBlock() = default;

    std::vector<winapi::ULONG_PTR> pages_;
    std::uint32_t* words_ = nullptr;
    bool mapped_ = false;
};

}  // namespace bl::system
