// Describes Windows for statistics.
#pragma once

#include "bl/statistics/additional_info.h"

namespace bl::statistics {

// Throws if the system can't be identified.
OsStatisticInfo BuildOsStatisticInfo();

}  // namespace bl::statistics
