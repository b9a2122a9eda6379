// Looks for the applications that keep a task from putting the machine to sleep.
#pragma once

#include "ostrel/records/request.h"
#include "tuva/host/processes.h"

namespace bl::product {

// Marks those that run. 1: the last one found wasn't marked before; 0: it was; 0x8000004C: none runs.
ost::error_t FindRunningApplications(tuva::app_ctrl::IProcessProvider& provider,
                                     ost::cSleepingModeInfo& request);

}  // namespace bl::product
