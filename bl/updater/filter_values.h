// Parses and compares the values of filters.
#pragma once

#include "bl/patches/ranges.h"
#include "tuva/windows/version_info.h"

namespace product_platform {

// Like ParseFourPartVersion, but missing numbers are 0.
tuva::Version ParseFilterVersion(std::u16string_view text);

// Both functions throw std::bad_cast unless the text is an integer that fits.
std::int32_t ParseInt32(std::u16string_view text);
std::int64_t ParseInt64(std::u16string_view text);

// Throws RuntimeError if the text can't be parsed as ranges.
bool IsInRanges(std::u16string_view text, std::uint64_t value);

// Parses date ranges "from-to", "from-" and "-to", separated by ";" or ",". Throws CheckFailedException if
// one is invalid.
patch_metadata::RangeList ParseFilterDateRanges(std::u16string_view text);
// A range whose start and end are equal lasts one day.
bool IsNowInDateRanges(std::span<const patch_metadata::ValueRange> ranges);

using TextList = std::vector<std::u16string_view>;
TextList SplitFilterList(std::u16string_view list);  // splits "a;b;c"; keeps empty items
// Both functions ignore case, and need only one match.
bool SplitListMatches(std::u16string_view list, std::u16string_view item);
bool MatchLocalizationPatterns(std::u16string_view localization, const TextList& patterns);

}  // namespace product_platform
