// Finds out which applications of a task's sleeping-mode request are running.
#pragma once

#include "ostrel/records/request.h"
#include "tuva/host/processes.h"

namespace bl::product {

// Marks running applications. Returns 1 if the last one found wasn't marked before, 0 if it was, and
// 0x8000004C if none is running.
ost::error_t FindRunningApplications(tuva::app_ctrl::IProcessProvider& provider,
                                     ost::cSleepingModeInfo& request);

}  // namespace bl::product
