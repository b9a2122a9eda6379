// The file of popular network names contains only their MD5 hashes.
#pragma once

#include <cstdint>

namespace bl::wifi {

inline constexpr std::uint32_t kPopularNameSize = 16, kPopularNamesSizeLimit = 1'600'000;

// Returns false for a damaged file, which counts as empty.
constexpr bool HoldsPopularNames(std::uint64_t fileSize) {
    return fileSize % kPopularNameSize == 0 && fileSize < kPopularNamesSizeLimit;
}

}  // namespace bl::wifi
