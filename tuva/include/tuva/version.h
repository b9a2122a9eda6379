// Versions of four numbers.
#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

namespace tuva {

struct FourPartVersion {
    std::uint32_t major = 0, minor = 0, build = 0, revision = 0;

    auto operator<=>(const FourPartVersion&) const = default;
};

// Reads "10.0.19045.2" and answers how many numbers it found; the others keep their values. Text after the
// fourth number doesn't matter.
int ParseFourPartVersion(std::u16string_view text, FourPartVersion& version);

}  // namespace tuva
