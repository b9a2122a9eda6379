#pragma once

#include "bl/bridge/tm_facade.h"
#include "host/process/package.h"

namespace host {

// One line for each of the product's tasks. Throws std::runtime_error when the facade refuses.
void SayTasks(Console& console, ost::IOstrelTmFacade& tasks);

}  // namespace host
