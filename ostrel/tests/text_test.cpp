#include <gtest/gtest.h>

#include "ostrel/date_time.h"
#include "ostrel/string.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"

namespace ost {
namespace {

TEST(StringTest, RejectsRangesBeyondTheEndOfTheString) {
    String text = u"abcdef";
    EXPECT_EQ(text.Erase(7, 1), eBadRange);
    EXPECT_EQ(text.Erase(2, 0xFFFFFFFF), eBadRange);
    EXPECT_EQ(text.Erase(2, 2), sOk);
    EXPECT_EQ(text, u"abef");
    String part;
    EXPECT_EQ(part.Assign(text, 1), sOk);
    EXPECT_EQ(part, u"bef");
    EXPECT_EQ(part.Assign(text, 4, 1), eBadRange);
    EXPECT_EQ(text.Erase(0, String::kToEnd), sOk);
    EXPECT_TRUE(text.empty());
}

TEST(StringTest, SearchesReplacesAndCompares) {
    String text = u"a/b/c";
    EXPECT_EQ(text.Find(u"/", 2), 3);
    EXPECT_EQ(text.FindLast(u"/"), 3);
    EXPECT_EQ(text.Find(u"x"), String::kNotFound);
    EXPECT_EQ(text.ReplaceAll(u"/", u"//"), sOk);
    EXPECT_EQ(text, u"a//b//c");
    EXPECT_EQ(text.ReplaceAll(u"x", u"y"), eNothingFound);
    EXPECT_EQ(text.Assign("\xC3\xA9 ", CodePage::Narrow, 2), sOk);
    EXPECT_TRUE(text.Equals("\xC3\xA9"));
    EXPECT_EQ(Compare(u"Updater", u"updater"), -1);
    EXPECT_EQ(Compare(u"Updater", u"updater", kIgnoreCase), 0);
    EXPECT_EQ(Compare(u"b", u"A", kIgnoreCase), 1);
    static_assert(HashName("abc") == 0xCA6598D0);
}

TEST(DateTimeTest, ConvertsBetweenUtcAndTheSchedulersLocalTime) {
    winapi::Machine machine;
    machine.clock().SetZone({.Bias = -60,
                             .StandardDate = {.wMonth = 10, .wDay = 5, .wHour = 3},
                             .DaylightDate = {.wMonth = 3, .wDay = 5, .wHour = 2},
                             .DaylightBias = -60});
    for (const auto& [month, ahead] : {std::pair{1, 3600}, std::pair{7, 7200}}) {
        const tuva::DateTime utc = tuva::datetime::FromSystemTime(
            {.wYear = 2026, .wMonth = static_cast<winapi::WORD>(month), .wDay = 15});
        const DateTime local = ToSchedulerTime(utc);
        EXPECT_EQ(SecondsBetween(DateTimeFromDateTime(utc), local), ahead);
        EXPECT_EQ(FromSchedulerTime(local), utc);
        EXPECT_EQ(SecondsBetween(local, Shift(local, -5)), -5);
    }
    EXPECT_EQ(DateTimeFromDateTime(tuva::DateTime(1)), DateTime{0x46120CE758A60000 + 10});
    for (const std::uint64_t special : {std::uint64_t{0}, ~std::uint64_t{0}}) {
        EXPECT_EQ(ToSchedulerTime(tuva::DateTime(special)), DateTime{special});
        EXPECT_EQ(FromSchedulerTime(DateTime{special}), tuva::DateTime(special));
    }
}

TEST(DateTimeTest, ConvertsTimesBeyondTheRangeToNever) {
    winapi::Machine machine;
    constexpr std::int64_t kYear = 365 * 86400;
    const DateTime now = LocalNow();
    for (const std::int64_t years : {500, 3000, 3800, 4000, 27'000, 50'000}) {
        const tuva::DateTime utc(tuva::DateTime::Now().ticks() + years * kYear * tuva::DateTime::kPerSecond);
        const DateTime then = ToSchedulerTime(utc);
        EXPECT_EQ(then == kNever, years >= 4000) << years;
        EXPECT_EQ(Shift(now, years * kYear), then) << years;
        EXPECT_EQ(SecondsBetween(then, now), -SecondsBetween(now, then)) << years;
        EXPECT_GE(SecondsBetween(now, then), std::min<std::int64_t>(years, 3800) * kYear) << years;
    }
}

}  // namespace
}  // namespace ost
