#pragma once

#include "hips_trees.h"

namespace bl::upgrade::hips_merge {

// The last step of the merge. It succeeds with any data.
void MakeConsistent(HipsTrees& target);

}  // namespace bl::upgrade::hips_merge
