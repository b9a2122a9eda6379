// Formats times for people who read traces.
#pragma once

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace tuva {

// Returns text such as "2026-01-05 09:00:00", or "(invalid time)".
string8_t FormatDateTime(DateTime time);

}  // namespace tuva
