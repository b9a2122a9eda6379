// The parts that the manifest reader is made of.
#pragma once

#include "bl/patches/patch_metadata.h"
#include "read_adapter.h"

namespace patch_metadata {

// Throws for a time zone or a date that can't be read.
TargetingRules ReadTargetingRules_1_0(const Element& rules);

void TracePatchMetadata(tuva::ITracer* tracer, const PatchMetadata& patch);

}  // namespace patch_metadata
