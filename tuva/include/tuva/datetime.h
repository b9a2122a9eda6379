// Points in time, calendar dates, and local time.
#pragma once

#include <compare>
#include <cstdint>

#include "tuva/exception.h"
#include "winapi/types.h"

namespace winapi {
struct TIME_ZONE_INFORMATION;
}

namespace tuva {

// Ticks of 100 nanoseconds since 1601-01-01 00:00 UTC; all bits set means "invalid".
class DateTime {
public:
    constexpr DateTime() = default;
    constexpr explicit DateTime(std::uint64_t ticks) : ticks_(ticks) {}

    static constexpr DateTime Invalid() { return DateTime(~std::uint64_t{0}); }
    static DateTime Now();
    // Throws TimeSystemError if `seconds` isn't from -922337203685 to 922337203685.
    static DateTime FromEpochSeconds(std::int64_t seconds);

    constexpr std::uint64_t ticks() const { return ticks_; }
    constexpr bool IsValid() const { return *this != Invalid(); }
    constexpr std::int64_t ToEpochSeconds() const {
        return static_cast<std::int64_t>(ticks_ - kUnixEpoch) / std::int64_t{kPerSecond};
    }

    constexpr auto operator<=>(const DateTime&) const = default;

    static constexpr std::uint64_t kPerSecond = 10'000'000;
    static constexpr std::uint64_t kUnixEpoch = 116444736000000000;

private:
    std::uint64_t ticks_ = 0;
};

namespace datetime {

class TimeSystemError : public SystemException {
public:
    using SystemException::SystemException;
};

struct LocalTimeFields {
    std::uint16_t year, month /* 0 to 11 */, day, hour, minute, second, millisecond, dayOfYear, dayOfWeek;
    bool daylight;
};

// Both functions throw TimeSystemError if Windows can't convert the time.
DateTime FromSystemTime(const winapi::SYSTEMTIME& fields);
winapi::SYSTEMTIME ToSystemTime(DateTime time);

// Returns text such as "2026-01-05T09:00:00.000". For UTC, append "Z".
string8_t FormatIso8601(const winapi::SYSTEMTIME& time);

// Returns 0 without daylight-saving time, 1 or 2 with it, and 0xFFFFFFFF on failure.
std::uint32_t GetTimeZoneInfoForYear(std::uint16_t year, winapi::TIME_ZONE_INFORMATION& zone);
// Returns the minutes to add to local time to get UTC. Set `daylight` to consider daylight-saving time; on
// return, it tells whether that is in effect.
std::int64_t GetUtcBias(DateTime time, std::uint16_t year, bool isUtc, bool& daylight);
winapi::SYSTEMTIME UtcToLocalSystemTime(DateTime time, bool& daylight);
LocalTimeFields ToLocalTime(DateTime time);

}  // namespace datetime

namespace trace {
// Prints "2026-01-05T09:00:00.000Z", or "invalid(TICKS)".
TraceStream& operator<<(TraceStream& out, const DateTime& time);
}  // namespace trace
}  // namespace tuva
