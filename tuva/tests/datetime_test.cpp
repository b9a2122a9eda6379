/*
 * Tests conversions between ticks, epoch seconds, calendar fields and local time, and the caching
 * of the Windows version. A simulated machine supplies the clock, the zone and the version, so the
 * results don't depend on the computer running the tests.
 */
#include "tuva/datetime.h"

#include <gtest/gtest.h>

#include "tuva/testing.h"
#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"
#include "winapi/time.h"

namespace tuva {
namespace {

using datetime::TimeSystemError;

struct DateTimeTest : ::testing::Test {
    winapi::Machine machine;
};

DateTime At(winapi::WORD year, winapi::WORD month, winapi::WORD day, winapi::WORD hour = 0) {
    return datetime::FromSystemTime({.wYear = year, .wMonth = month, .wDay = day, .wHour = hour});
}

// In a rule without a year wDay is the week of the month, 5 being the last one, and day of week 0
// is Sunday. Rule(3, 5, 2) is thus the last Sunday of March at 2:00.
constexpr winapi::SYSTEMTIME Rule(winapi::WORD month, winapi::WORD week, winapi::WORD hour) {
    return {.wMonth = month, .wDayOfWeek = 0, .wDay = week, .wHour = hour};
}

TEST_F(DateTimeTest, ConvertsEpochSeconds) {
    // Ticks are 100 ns long and start in 1601, 11644473600 seconds before 1970. 922337203686 is
    // the first second whose product with 10000000 no longer fits a signed 64-bit number.
    EXPECT_EQ(DateTime::FromEpochSeconds(0).ticks(), 116444736000000000);
    EXPECT_EQ(DateTime::FromEpochSeconds(-11644473600).ticks(), 0);
    EXPECT_THROW(DateTime::FromEpochSeconds(922337203686), TimeSystemError);
    EXPECT_EQ(At(2026, 1, 5, 9), DateTime::Now());
}

TEST_F(DateTimeTest, ConvertsToLocalTimeByTheRulesOfTheZone) {
    const auto central = winapi::TIME_ZONE_INFORMATION{
        .Bias = -60, .StandardDate = Rule(10, 5, 3), .DaylightDate = Rule(3, 5, 2), .DaylightBias = -60};
    const auto southern = winapi::TIME_ZONE_INFORMATION{
        .Bias = -600, .StandardDate = Rule(4, 1, 3), .DaylightDate = Rule(10, 1, 2), .DaylightBias = -60};
    struct Case {
        winapi::TIME_ZONE_INFORMATION zone;
        DateTime utc;
        int hour;
        bool daylight;
    };
    // Local time is UTC minus the biases. In central, 1:00 UTC on 31 March is 2:00 standard time,
    // when the clock jumps to 3:00. On 27 October 0:00 and 1:00 UTC both read 2:00, so only the
    // flag tells them apart. Southern summer time runs across the new year.
    const Case cases[] = {
        {central, At(2024, 3, 31, 0), 1, false},       {central, At(2024, 3, 31, 1), 3, true},
        {central, At(2024, 10, 27, 0), 2, true},       {central, At(2024, 10, 27, 1), 2, false},
        {southern, At(2024, 1, 10, 1), 12, true},      {southern, At(2024, 7, 10, 1), 11, false},
        {{.Bias = 300}, At(2024, 7, 10, 6), 1, false},
    };
    for (const Case& test : cases) {
        machine.clock().SetZone(test.zone);
        const auto local = datetime::ToLocalTime(test.utc);
        EXPECT_EQ(local.hour, test.hour);
        EXPECT_EQ(local.daylight, test.daylight);
    }
    EXPECT_EQ(machine.Calls("GetTimeZoneInformation"), 0);  // it knows only this year's rules
    machine.clock().SetZone({});
    // Days count from 0: 31 + 28 = 59 days come before 1 March, or 60 in a leap year.
    EXPECT_EQ(datetime::ToLocalTime(At(2023, 3, 1)).dayOfYear, 59);
    EXPECT_EQ(datetime::ToLocalTime(At(2024, 3, 1)).dayOfYear, 60);
    EXPECT_EQ(datetime::ToLocalTime(At(2000, 12, 31)).dayOfYear, 365);
}

TEST_F(DateTimeTest, TracesInvalidTimesWithoutThrowing) {
    const auto text = [](DateTime time) { return testing::Traced([&](auto& out) { out << time; }); };
    EXPECT_EQ(text(At(2026, 1, 5, 9)), "2026-01-05T09:00:00.000Z");
    EXPECT_EQ(text(DateTime::Invalid()), "invalid(18446744073709551615)");
    // 2^63 is the smallest value that Windows refuses as a file time.
    EXPECT_EQ(text(DateTime(1ull << 63)), "invalid(9223372036854775808)");
    EXPECT_THROW(datetime::ToSystemTime(DateTime(1ull << 63)), TimeSystemError);
    EXPECT_THROW(At(2023, 2, 29), TimeSystemError);
}

TEST_F(DateTimeTest, CachesTheVersionOfWindows) {
    EXPECT_EQ(system::GetOsVersionCode(), 0x0A00);
    system::OsVersion version;
    EXPECT_EQ(system::GetOsVersion(version), sOk);
    EXPECT_EQ(version.build, 19045);
    EXPECT_EQ(version.revision, 3803);
    // If the version were queried again, the code would become 0x0603.
    machine.facts().SetVersion(6, 3, 9600);
    EXPECT_EQ(system::GetOsVersionCode(), 0x0A00);
}

TEST(OsVersionTest, CachesAFailure) {
    // A machine of its own keeps this failure apart from a version cached for another test's
    // machine.
    winapi::Machine machine;
    machine.Fail("RtlGetVersion", {.error = 5});
    EXPECT_EQ(system::GetOsVersionCode(), 0);
    EXPECT_EQ(system::GetOsVersionCode(), 0);
    system::OsVersion version;
    EXPECT_EQ(system::GetOsVersion(version), eUnspecifiedError);
}

}  // namespace
}  // namespace tuva
