#pragma once

#include "host/process/package.h"

namespace host::http {

void Fetch(Console& console, Arguments arguments);
void FetchIcon(Console& console, Arguments arguments);  // through the product
// Waits until every fetch has ended or needs a proxy login, except fetches that were still waiting for a
// server when their command ended. Returns false at the deadline.
bool AwaitFetches(Host& host, Deadline deadline);

}  // namespace host::http
