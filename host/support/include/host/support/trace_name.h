// The names of the service's trace logs, by which the product recognizes them.
#pragma once

#include "tuva/host/environment.h"
#include "tuva/string.h"

namespace host::support {

// Returns a name such as "VESP.21.26.1.404_01.05_09.00_1234.SRV", with the product's version, the local time,
// and the process ID.
tuva::string16_t TraceName(tuva::IEnvironment* environment, std::uint32_t process);

}  // namespace host::support
