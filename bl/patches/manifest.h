// Internal functions of the manifest reader.
#pragma once

#include "bl/patches/patch_metadata.h"
#include "read_adapter.h"

namespace patch_metadata {

// Throws if a time zone or the minimum date is invalid.
TargetingRules ReadTargetingRules_1_0(const Element& rules);

void TracePatchMetadata(tuva::ITracer* tracer, const PatchMetadata& patch);

}  // namespace patch_metadata
