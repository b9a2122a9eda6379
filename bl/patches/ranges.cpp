#include "bl/patches/ranges.h"

#include <algorithm>
#include <chrono>
#include <limits>

#include "tuva/letter_case.h"

namespace patch_metadata {
namespace {

constexpr std::uint64_t kOpenEnd = std::numeric_limits<std::uint64_t>::max();
constexpr std::uint64_t kOpenDate = std::numeric_limits<std::int64_t>::max();

bool IsDigit(char16_t unit) {
    return unit >= u'0' && unit <= u'9';
}

// Returns 16 if the character isn't a hexadecimal digit.
unsigned DigitValue(char16_t unit) {
    if (IsDigit(unit)) return unit - u'0';
    const char16_t lower = tuva::text::ToLowerAscii(unit);
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : 16;
}

// Returns the number at the start of the text, if any, capped at the largest 64-bit value.
std::optional<std::uint64_t> LeadingNumber(std::u16string_view text, unsigned base) {
    std::optional<std::uint64_t> number;
    for (const char16_t unit : text) {
        const unsigned digit = DigitValue(unit);
        if (digit >= base) break;
        const std::uint64_t value = number.value_or(0);
        number = value > (kOpenEnd - digit) / base ? kOpenEnd : value * base + digit;
    }
    return number;
}

constexpr std::u16string_view kDateForm = u"0000-00-00T00:00:00";

bool StartsWithDate(std::u16string_view text) {
    return text.size() >= kDateForm.size() &&
           std::equal(kDateForm.begin(), kDateForm.end(), text.begin(), [](char16_t form, char16_t unit) {
               return form == u'0' ? IsDigit(unit) : form == unit;
           });
}

// Out-of-range fields carry over: February 31 becomes a day in March.
tuva::DateTime ParseXmlDateTime(std::u16string_view date) {
    using namespace std::chrono;
    const auto field = [&](std::size_t at, std::size_t length = 2) {
        return static_cast<int>(*LeadingNumber(date.substr(at, length), 10));
    };
    const year_month month = year(field(0, 4)) / January + months(field(5) - 1);
    const auto time =
        sys_days(month / 1) + days(field(8) - 1) + hours(field(11)) + minutes(field(14)) + seconds(field(17));
    constexpr auto kFirst = sys_days(year(1601) / January / 1);
    return tuva::DateTime::FromEpochSeconds(std::max<sys_seconds>(time, kFirst).time_since_epoch().count());
}

}  // namespace

bool ParseRanges(std::u16string_view text, RangeList& ranges, RangeSyntax syntax) {
    ValueRange range;
    std::uint64_t* target = &range.low;
    bool written = false;
    const auto close = [&] {
        if (range.low != 0 || range.high != 0 || written)
            ranges.push_back({range.low, std::max(range.low, range.high)});
        range = {};
        target = &range.low;
        written = false;
    };
    while (!text.empty()) {
        const char16_t unit = text.front();
        if (DigitValue(unit) < 16) {
            // A decimal number ends at the first letter from a to f. Skip the rest.
            *target = LeadingNumber(text, syntax.hexadecimal ? 16 : 10).value_or(*target);
            written = syntax.zeroCounts;
            const auto end = std::ranges::find_if(text, [](char16_t next) { return DigitValue(next) == 16; });
            text.remove_prefix(end - text.begin());
            continue;
        }
        if (unit == u'-') {
            target = &range.high;
            range.high = kOpenEnd;
            written = syntax.zeroCounts;
        } else if (unit == u',' || unit == u';') {
            close();
        } else if (unit != u' ' && unit != u'\t') {
            return false;
        }
        text.remove_prefix(1);
    }
    close();
    return true;
}

bool RangesContain(std::span<const ValueRange> ranges, std::uint64_t value) {
    return std::ranges::any_of(
        ranges, [&](const ValueRange& range) { return range.low <= value && value <= range.high; });
}

std::vector<tuva::DateTime> FindDateTimes(std::u16string_view text) {
    std::vector<tuva::DateTime> dates;
    while (text.size() >= kDateForm.size()) {
        if (!StartsWithDate(text)) {
            text.remove_prefix(1);
            continue;
        }
        dates.push_back(ParseXmlDateTime(text));
        text.remove_prefix(kDateForm.size());
        // Additional digits still belong to the seconds.
        text.remove_prefix(std::ranges::find_if_not(text, IsDigit) - text.begin());
    }
    return dates;
}

std::optional<ValueRange> MakeDateRange(std::span<const tuva::DateTime> dates, OpenSide open) {
    if (dates.empty()) return {};
    const std::uint64_t first = dates.front().ticks();
    if (open == OpenSide::End) return ValueRange{first, kOpenDate};
    if (open == OpenSide::Start) return ValueRange{0, first};
    if (dates.size() != 2) return {};
    const auto [low, high] = std::minmax({first, dates.back().ticks()});
    return ValueRange{low, high};
}

}  // namespace patch_metadata
