#pragma once

#include "host/process/package.h"
#include "ostrel/tm_facade.h"

namespace host {

// Prints one line for each of the product's tasks. Throws std::runtime_error if the facade fails.
void SayTasks(Console& console, ost::IOstrelTmFacade& tasks);

}  // namespace host
