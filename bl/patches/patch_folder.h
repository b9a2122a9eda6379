// Finds the patch packages in the folder of one family.
#pragma once

#include <vector>

#include "bl/patches/msp_watcher.h"
#include "msi_api.h"
#include "tuva/trace.h"
#include "tuva/windows/handle.h"

namespace bl::patches {

struct PatchFamilyEntry {
    tuva::string16_t name;
    tuva::string16_t productCode;
    tuva::string16_t reserved;
    tuva::string16_t folder;
};

// These packages can't be replaced while this object exists, even if users can write to the folder.
struct FoundPatches {
    std::vector<product_platform::MspPatch> patches;  // of the family, in sequence order
    tuva::string16_t lastInstalledPatchCode;          // of the product; empty if `patches` is empty
    std::vector<tuva::windows::Handle> held;
};

// Skips links. Throws if the folder or a package can't be read, for example during a write.
FoundPatches ScanPatchFolder(IMsiApi& msi, const PatchFamilyEntry& family, tuva::ITracer* tracer);

// Removes the first patch with each of these codes. Throws unless `codes` consists of GUIDs in braces without
// separators.
void RemoveExcluded(std::vector<product_platform::MspPatch>& patches, std::u16string_view codes,
                    tuva::ITracer* tracer);

}  // namespace bl::patches
