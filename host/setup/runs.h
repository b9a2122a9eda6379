// The command "setup": it makes setups, and has the product fetch and run one.
#pragma once

#include "host/process/package.h"

namespace host::setup {

void MakeSetup(Console& console, Arguments arguments);
void FetchSetup(Console& console, Arguments arguments);
// Ends what FetchSetup has begun.
void EndRuns(Host& host);

}  // namespace host::setup
