#pragma once

#include "tuva/object.h"

namespace host {

// 0 when no class of the module serves it.
tuva::ClassId ClassServing(tuva::InterfaceId iid);

}  // namespace host
