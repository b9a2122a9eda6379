// Loads the pages that the host needs to check programs, by letting it check one of ours. The results are
// ignored, and steps whose service is missing are skipped.
#pragma once

#include "bl/core/context.h"

namespace bl::system {

void WarmUpFileCheck(const product_platform::LogicContext& context);
void WarmUpAllChecks(const product_platform::LogicContext& context);

}  // namespace bl::system
