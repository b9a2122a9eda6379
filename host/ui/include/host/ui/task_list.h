#pragma once

#include "host/process/package.h"
#include "ostrel/tm_facade.h"

namespace host {

// One line for each of the product's tasks. Throws std::runtime_error when the facade refuses.
void SayTasks(Console& console, ost::IOstrelTmFacade& tasks);

}  // namespace host
