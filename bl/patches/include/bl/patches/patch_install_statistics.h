// What the maker hears of each patch that the product has tried to install.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace bl::patches {

struct PatchInstallStatistics {
    tuva::Guid patchId{};
    tuva::Guid previousPatchId{};  // all zero without one
    std::uint32_t installResult = 0;
    std::uint32_t errorCode = 0;  // the installer's own
    TUVA_RECORD(PatchInstallStatistics, 0xD387767F, patchId, previousPatchId, installResult, errorCode)
};

}  // namespace bl::patches
