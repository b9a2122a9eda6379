/*
 * Builds a log's name from the product version, the local time to the minute and the process ID,
 * so two logs of one process can share a name.
 */
#include "host/support/trace_name.h"

#include "tuva/datetime.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace host::support {

tuva::string16_t TraceName(tuva::IEnvironment* environment, std::uint32_t process) {
    const auto now = tuva::datetime::ToLocalTime(tuva::DateTime::Now());
    const auto two = [](int number) { return tuva::ToString16(number, {.width = 2, .fill = '0'}); };
    // The month counts from zero, so January needs the added 1 to become "01".
    return u"VESP." + tuva::GetEnvironmentString(environment, u"%ProductVersion%") + u"_" +
           two(now.month + 1) + u"." + two(now.day) + u"_" + two(now.hour) + u"." + two(now.minute) + u"_" +
           tuva::ToString16(process) + u".SRV";
}

}  // namespace host::support
