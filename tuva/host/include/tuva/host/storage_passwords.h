// Hides passwords in data that is shown or exported.
#pragma once

#include <functional>

#include "tuva/host/storage.h"

namespace tuva::storage {

// Replaces all values with "assword" in their name or in the name of a node between them and `node`. Throws
// on failure.
void ReplacePasswords(IStorage& node, const std::function<variant_t(const variant_t& password)>& replacement);

}  // namespace tuva::storage
