// The serializable structures that the host can make from their ids: what it stores, and what is held with
// its type.
#pragma once

#include <vector>

#include "tuva/structure.h"

namespace host {

std::vector<const tuva::SerObjDescriptor*> KnownRecords();

}  // namespace host
