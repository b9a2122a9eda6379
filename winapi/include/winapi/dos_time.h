// Dates in the format of archives.
#pragma once

#include "winapi/types.h"

namespace winapi {

// Counts in steps of two seconds, from 1980 to 2107.
BOOL FileTimeToDosDateTime(const FILETIME* time, WORD* date, WORD* timeOfDay);

}  // namespace winapi
