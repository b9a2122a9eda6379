// The values that filters are written with.
#pragma once

#include "bl/patches/ranges.h"
#include "tuva/windows/version_info.h"

namespace product_platform {

// What is missing or no number is 0, together with all that follows.
tuva::Version ParseFilterVersion(std::u16string_view text);

// These throw std::bad_cast for anything but a whole number that fits.
std::int32_t ParseInt32(std::u16string_view text);
std::int64_t ParseInt64(std::u16string_view text);

// Throws RuntimeError when the text holds no ranges.
bool IsInRanges(std::u16string_view text, std::uint64_t value);

// Reads dates as "from-to", "from-" and "-to", between ";" or ",". Throws CheckFailedException for other
// texts.
patch_metadata::RangeList ParseFilterDateRanges(std::u16string_view text);
// A range that begins and ends at the same moment lasts a day.
bool IsNowInDateRanges(std::span<const patch_metadata::ValueRange> ranges);

using TextList = std::vector<std::u16string_view>;
TextList SplitFilterList(std::u16string_view list);  // "a;b;c"; empty items count
// Whether the item is among those of the list, in any case.
bool SplitListMatches(std::u16string_view list, std::u16string_view item);
bool MatchLocalizationPatterns(std::u16string_view localization, const TextList& patterns);  // any of them

}  // namespace product_platform
