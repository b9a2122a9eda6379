#include "filter_values.h"

#include <algorithm>
#include <boost/lexical_cast.hpp>

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/wildcard.h"

namespace product_platform {
namespace {

using patch_metadata::OpenSide;
using patch_metadata::RangeList;
using patch_metadata::ValueRange;

constexpr std::uint64_t kDay = 24 * 60 * 60 * tuva::DateTime::kPerSecond;

}  // namespace

tuva::Version ParseFilterVersion(std::u16string_view text) {
    tuva::Version version;
    tuva::ParseFourPartVersion(text, version);
    return version;
}

std::int32_t ParseInt32(std::u16string_view text) {
    return boost::lexical_cast<std::int32_t>(tuva::text::Utf16ToUtf8(text));
}
std::int64_t ParseInt64(std::u16string_view text) {
    return boost::lexical_cast<std::int64_t>(tuva::text::Utf16ToUtf8(text));
}

bool IsInRanges(std::u16string_view text, std::uint64_t value) {
    RangeList ranges;
    if (!patch_metadata::ParseRanges(text, ranges))
        throw tuva::RuntimeError() << "Failed to parse ranges: '" << text << "'";
    return patch_metadata::RangesContain(ranges, value);
}

RangeList ParseFilterDateRanges(std::u16string_view text) {
    RangeList ranges;
    for (const std::u16string_view item : tuva::text::Split(text, u";,", tuva::text::Separators::Runs)) {
        const auto dates = patch_metadata::FindDateTimes(item);
        tuva::Check(dates.size() <= 2);
        const auto range = patch_metadata::MakeDateRange(dates, item.ends_with(u'-')     ? OpenSide::End
                                                                : item.starts_with(u'-') ? OpenSide::Start
                                                                                         : OpenSide::None);
        tuva::Check(range.has_value());
        ranges.push_back(*range);
    }
    return ranges;
}

bool IsNowInDateRanges(std::span<const ValueRange> ranges) {
    const std::uint64_t now = tuva::DateTime::Now().ticks();
    return std::ranges::any_of(ranges, [&](const ValueRange& range) {
        const std::uint64_t end = range.low == range.high ? range.low + kDay : range.high;
        return range.low <= now && now <= end;
    });
}

TextList SplitFilterList(std::u16string_view list) {
    return tuva::text::Split(list, u";");
}

bool SplitListMatches(std::u16string_view list, std::u16string_view item) {
    return std::ranges::any_of(SplitFilterList(list), [&](std::u16string_view listed) {
        return tuva::text::EqualsIgnoreCase(listed, item);
    });
}

bool MatchLocalizationPatterns(std::u16string_view localization, const TextList& patterns) {
    return std::ranges::any_of(patterns, [&](std::u16string_view pattern) {
        return tuva::WildcardMatch(localization, pattern, tuva::text::SameIgnoreAsciiCase);
    });
}

}  // namespace product_platform
