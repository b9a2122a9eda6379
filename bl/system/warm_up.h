// Brings back the pages that the start of any program needs, by letting the host check one of our own.
// Nobody asks what it finds, and a step whose service is missing is left out.
#pragma once

#include "bl/core/context.h"

namespace bl::system {

void WarmUpFileCheck(const product_platform::LogicContext& context);
void WarmUpAllChecks(const product_platform::LogicContext& context);

}  // namespace bl::system
