#pragma once

#include "host/process/package.h"

namespace host::http {

void Fetch(Console& console, Arguments arguments);
void FetchIcon(Console& console, Arguments arguments);  // by the product
// Until each has ended, or waits for the user.
bool AwaitFetches(Host& host, Deadline deadline);

}  // namespace host::http
