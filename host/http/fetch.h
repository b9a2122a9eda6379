#pragma once

#include "host/process/package.h"

namespace host::http {

void Fetch(Console& console, Arguments arguments);
void FetchIcon(Console& console, Arguments arguments);  // through the product
// Waits until every fetch has ended or needs a proxy login. Returns false at the deadline.
bool AwaitFetches(Host& host, Deadline deadline);

}  // namespace host::http
