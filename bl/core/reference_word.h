// A logic's reference counts in one word. The low half counts all references, the high half the internal
// ones: those of event sources, and one that all users of GetWeakSelf share.
#pragma once

#include <cstdint>

namespace product_platform {

constexpr std::uint64_t kExternal = 1;
constexpr std::uint64_t kInternal = 1 | (std::uint64_t{1} << 32);
// Set when LivingLogics must handle every release. Part of the word, so that none is missed.
constexpr std::uint64_t kWatched = std::uint64_t{1} << 63;

constexpr std::uint32_t TotalCount(std::uint64_t references) {
    return static_cast<std::uint32_t>(references);
}
constexpr std::uint32_t InternalCount(std::uint64_t references) {
    return static_cast<std::uint32_t>((references & ~kWatched) >> 32);
}
constexpr std::uint32_t ExternalCount(std::uint64_t references) {
    return TotalCount(references) - InternalCount(references);
}

}  // namespace product_platform
