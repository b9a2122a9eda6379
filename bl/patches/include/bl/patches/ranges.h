// Parses the ranges of numbers and dates in manifests and server-delivered filters.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/vector.h"

namespace patch_metadata {

struct ValueRange {  // includes both ends; dates are in ticks
    std::uint64_t low = 0;
    std::uint64_t high = 0;

    bool operator==(const ValueRange&) const = default;
};
using RangeList = tuva::vector_t<ValueRange>;

struct RangeSyntax {
    bool hexadecimal = false;
    bool zeroCounts = true;  // if false, ranges of only 0 are ignored
};

// Appends the ranges in a text such as "100-200; 5; 900-". Returns false at the first invalid character.
bool ParseRanges(std::u16string_view text, RangeList& ranges, RangeSyntax syntax = {});
bool RangesContain(std::span<const ValueRange> ranges, std::uint64_t value);

// Returns all dates such as 2024-01-31T08:00:00Z in the text, from left to right.
std::vector<tuva::DateTime> FindDateTimes(std::u16string_view text);

enum class OpenSide { None, End, Start };
// Returns the range that begins with the first date (`End`), ends with it (`Start`), or lies between exactly
// two dates in either order (`None`).
std::optional<ValueRange> MakeDateRange(std::span<const tuva::DateTime> dates, OpenSide open);

}  // namespace patch_metadata
