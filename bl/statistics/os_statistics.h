// The running Windows, as statistics describe it.
#pragma once

#include "bl/statistics/additional_info.h"

namespace bl::statistics {

// Throws when the system doesn't say what it is.
OsStatisticInfo BuildOsStatisticInfo();

}  // namespace bl::statistics
