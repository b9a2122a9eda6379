#include "tuva/datetime_text.h"

#include <cstdio>

namespace tuva {

string8_t FormatDateTime(DateTime time) {
    winapi::SYSTEMTIME fields;
    if (!time.IsValid() || Failed(Guarded(nullptr, [&] { fields = datetime::ToSystemTime(time); })))
        return "(invalid time)";
    char text[40];
    std::snprintf(text, sizeof(text), "%04u-%02u-%02u %02u:%02u:%02u", fields.wYear, fields.wMonth,
                  fields.wDay, fields.wHour, fields.wMinute, fields.wSecond);
    return text;
}

}  // namespace tuva
