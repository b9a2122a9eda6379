// Which class of the module serves an interface.
#pragma once

#include "tuva/object.h"

namespace host {

// 0 when no class of the module serves it.
tuva::ClassId ClassServing(tuva::InterfaceId iid);
// Of all other classes there is one object.
bool IsMadeForEachRequest(tuva::ClassId clsid);

}  // namespace host
