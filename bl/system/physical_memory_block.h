// Physical memory that the process can access only while it is mapped. If it changes in between, the machine
// is faulty, because no stray pointer can reach it.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "winapi/memory.h"

namespace bl::system {

class PhysicalMemoryBlock {
public:
    static constexpr std::size_t kSize = 0x20000;

    // Returns null if Windows doesn't grant the memory.
    static std::unique_ptr<PhysicalMemoryBlock> Allocate(std::uint32_t pattern);
    ~PhysicalMemoryBlock();

    std::span<const std::uint32_t> Map();  // empty on failure
    void Unmap();

private:
    PhysicalMemoryBlock() = default;

    std::vector<winapi::ULONG_PTR> pages_;
    std::uint32_t* words_ = nullptr;
    bool mapped_ = false;
};

}  // namespace bl::system
