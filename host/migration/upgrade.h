#pragma once

#include <string>

#include "host/process/host.h"

namespace host::migration {

// When an upgrade is pending, has the start run every upgrader of the module, and tell the console how each
// has fared. The start fails when the old data can't be read or the new can't be stored; the next one tries
// again.
void PrepareUpgrade(Host& host);

// Of an upgrader or an import, in plain words.
std::string DescribeFailure(tuva::result_t result);

}  // namespace host::migration
