// What the logs of the service's traces are called: by that the product knows what they are.
#pragma once

#include "tuva/host/environment.h"
#include "tuva/string.h"

namespace host::support {

// "VESP.21.26.1.404_01.05_09.00_1234.SRV": the product's version, the local time and the process.
tuva::string16_t TraceName(tuva::IEnvironment* environment, std::uint32_t process);

}  // namespace host::support
