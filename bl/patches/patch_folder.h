// The patch packages that lie in the folder of one family.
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

// Users may write to the folder. As long as this lives, nobody exchanges a package that it names.
struct FoundPatches {
    std::vector<product_platform::MspPatch> patches;  // those of the family, by their sequence
    tuva::string16_t lastInstalledPatchCode;          // of the product; not asked for without any of those
    std::vector<tuva::windows::Handle> held;
};

// Skips links. Throws if the folder or a package can't be read, for example while somebody writes the
// package.
FoundPatches ScanPatchFolder(IMsiApi& msi, const PatchFamilyEntry& family, tuva::ITracer* tracer);

// Patch codes are GUIDs in braces. Throws for a list that is not made of them, without anything between.
void RemoveExcluded(std::vector<product_platform::MspPatch>& patches, std::u16string_view codes,
                    tuva::ITracer* tracer);

}  // namespace bl::patches
