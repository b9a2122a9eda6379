// Formats times for traces, and for the dates of update indexes.
#pragma once

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace tuva {

// Returns text such as "2026-01-05 09:00:00", or "(invalid time)".
string8_t FormatDateTime(DateTime time);

}  // namespace tuva
