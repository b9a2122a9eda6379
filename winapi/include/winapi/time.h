// System time, uptime, calendar and time zones, based on the machine's clock.
#pragma once

#include "winapi/types.h"

namespace winapi {

struct TIME_ZONE_INFORMATION {
    LONG Bias;  // minutes: UTC = local + bias
    WCHAR StandardName[32];
    SYSTEMTIME StandardDate;
    LONG StandardBias;
    WCHAR DaylightName[32];
    SYSTEMTIME DaylightDate;
    LONG DaylightBias;
};

struct DYNAMIC_TIME_ZONE_INFORMATION;

inline constexpr DWORD TIME_ZONE_ID_UNKNOWN = 0;
inline constexpr DWORD TIME_ZONE_ID_STANDARD = 1;
inline constexpr DWORD TIME_ZONE_ID_DAYLIGHT = 2;

void GetSystemTimeAsFileTime(FILETIME* time);
DWORD GetTickCount();
ULONGLONG GetTickCount64();
BOOL QueryUnbiasedInterruptTime(ULONGLONG* time);
void Sleep(DWORD milliseconds);

BOOL SystemTimeToFileTime(const SYSTEMTIME* calendar, FILETIME* time);
BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* calendar);
BOOL FileTimeToLocalFileTime(const FILETIME* time, FILETIME* local);

DWORD GetTimeZoneInformation(TIME_ZONE_INFORMATION* zone);
BOOL GetTimeZoneInformationForYear(WORD year, DYNAMIC_TIME_ZONE_INFORMATION* always_null,
                                   TIME_ZONE_INFORMATION* zone);

}  // namespace winapi
