// Loads the pages that are needed to start programs, by letting the host check one of our own. The results
// are ignored, and steps whose service is missing are skipped.
#pragma once

#include "bl/core/context.h"

namespace bl::system {

void WarmUpFileCheck(const product_platform::LogicContext& context);
void WarmUpAllChecks(const product_platform::LogicContext& context);

}  // namespace bl::system
