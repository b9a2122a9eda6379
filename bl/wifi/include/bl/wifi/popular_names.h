// The file of popular network names: the MD5 of each, and nothing else.
#pragma once

#include <cstdint>

namespace bl::wifi {

inline constexpr std::uint32_t kPopularNameSize = 16, kPopularNamesSizeLimit = 1'600'000;

// One that is damaged counts as empty.
constexpr bool HoldsPopularNames(std::uint64_t fileSize) {
    return fileSize % kPopularNameSize == 0 && fileSize < kPopularNamesSizeLimit;
}

}  // namespace bl::wifi
