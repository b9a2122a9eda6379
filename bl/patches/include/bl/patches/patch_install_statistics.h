// Statistics for the vendor about each attempt to install a patch.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace bl::patches {

struct PatchInstallStatistics {
    tuva::Guid patchId{};
    tuva::Guid previousPatchId{};  // all zeros if there is none
    std::uint32_t installResult = 0;
    std::uint32_t errorCode = 0;  // from Windows Installer
    TUVA_RECORD(PatchInstallStatistics, 0xD387767F, patchId, previousPatchId, installResult, errorCode)
};

}  // namespace bl::patches
