#pragma once

#include "host/process/package.h"

namespace host::http {

void Fetch(Console& console, Arguments arguments);
// Until each has ended, or waits for the user.
bool AwaitFetches(Host& host, Deadline deadline);

}  // namespace host::http
