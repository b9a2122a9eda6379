// Ranges of numbers and dates, as manifests and server-delivered filters write them.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/vector.h"

namespace patch_metadata {

struct ValueRange {  // both ends are inside; of dates they are ticks
    std::uint64_t low = 0;
    std::uint64_t high = 0;

    bool operator==(const ValueRange&) const = default;
};
using RangeList = tuva::vector_t<ValueRange>;

struct RangeSyntax {
    bool hexadecimal = false;
    bool zeroCounts = true;  // else a bare 0 is no range
};

// Reads "100-200; 5; 900-". False at a character that doesn't belong there.
bool ParseRanges(std::u16string_view text, RangeList& ranges, RangeSyntax syntax = {});
bool RangesContain(std::span<const ValueRange> ranges, std::uint64_t value);

// All dates written like 2024-01-31T08:00:00Z, from left to right, whatever stands between them.
std::vector<tuva::DateTime> FindDateTimes(std::u16string_view text);

enum class OpenSide { None, End, Start };
// From the first date on, until the first date, or between exactly two in either order.
std::optional<ValueRange> MakeDateRange(std::span<const tuva::DateTime> dates, OpenSide open);

}  // namespace patch_metadata
