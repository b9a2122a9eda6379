#include "bl/patches/ranges.h"

#include <gtest/gtest.h>

namespace patch_metadata {
namespace {

constexpr std::uint64_t kMost = ~std::uint64_t{0};

std::vector<ValueRange> Parsed(std::u16string_view text, RangeSyntax syntax = {}) {
    RangeList ranges;
    EXPECT_TRUE(ParseRanges(text, ranges, syntax));
    return {ranges.begin(), ranges.end()};
}

TEST(RangesTest, ParsesNumericRanges) {
    using Ranges = std::vector<ValueRange>;
    EXPECT_EQ(Parsed(u"100-200, 5;\t900-"), Ranges({{100, 200}, {5, 5}, {900, kMost}}));
    EXPECT_EQ(Parsed(u"-10"), Ranges({{0, 10}}));
    EXPECT_EQ(Parsed(u"10-5"), Ranges({{10, 10}}));
    EXPECT_EQ(Parsed(u"5 6"), Ranges({{6, 6}}));
    EXPECT_EQ(Parsed(u";;"), Ranges());
    EXPECT_EQ(Parsed(u"0"), Ranges({{0, 0}}));
    EXPECT_EQ(Parsed(u"0;-0", {.zeroCounts = false}), Ranges());
    EXPECT_EQ(Parsed(u"1a-FF", {.hexadecimal = true}), Ranges({{0x1A, 0xFF}}));
    EXPECT_EQ(Parsed(u"12ab"), Ranges({{12, 12}}));
    EXPECT_EQ(Parsed(u"99999999999999999999999"), Ranges({{kMost, kMost}}));

    RangeList ranges;
    EXPECT_FALSE(ParseRanges(u"1,x", ranges));
}

TEST(RangesTest, IncludesBothEndsOfARange) {
    const ValueRange ranges[] = {{100, 200}, {300, 300}};
    for (const std::uint64_t inside : {100, 200, 300}) EXPECT_TRUE(RangesContain(ranges, inside));
    for (const std::uint64_t outside : {99, 201, 299}) EXPECT_FALSE(RangesContain(ranges, outside));
    EXPECT_FALSE(RangesContain({}, 0));
}

TEST(RangesTest, FindsDatesInArbitraryText) {
    const auto at = [](std::int64_t seconds) { return tuva::DateTime::FromEpochSeconds(seconds); };
    const std::pair<std::u16string_view, std::vector<tuva::DateTime>> cases[] = {
        {u"from 1970-01-01T00:00:01Z-2024-02-29T12:30:15", {at(1), at(1709209815)}},
        {u"12024-02-29T12:30:150000Z", {at(1709209815)}},
        {u"2023-02-29T24:00:00Z", {at(1677715200)}},  // carries over to March 2
        {u"0001-01-01T00:00:00Z", {tuva::DateTime()}},
        {u"9999-12-31T23:59:59Z", {at(253402300799)}},
        {u"2024-02-29 12:30:15", {}},
        {u"", {}},
    };
    for (const auto& [text, dates] : cases) EXPECT_EQ(FindDateTimes(text), dates);

    // Even a very long run of digits belongs to one date.
    EXPECT_EQ(FindDateTimes(u"2024-02-29T12:30:15" + std::u16string(1'000'000, u'1')).size(), 1);
}

TEST(RangesTest, MakesOpenAndClosedDateRanges) {
    const tuva::DateTime dates[] = {tuva::DateTime(20), tuva::DateTime(10), tuva::DateTime(30)};
    const std::span all(dates);
    EXPECT_EQ(MakeDateRange(all.first(2), OpenSide::None), (ValueRange{10, 20}));
    EXPECT_EQ(MakeDateRange(all, OpenSide::End), (ValueRange{20, 0x7FFFFFFFFFFFFFFF}));
    EXPECT_EQ(MakeDateRange(all, OpenSide::Start), (ValueRange{0, 20}));
    EXPECT_FALSE(MakeDateRange(all, OpenSide::None));
    EXPECT_FALSE(MakeDateRange({}, OpenSide::End));
}

}  // namespace
}  // namespace patch_metadata
