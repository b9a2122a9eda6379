// Keeps passwords out of what is shown or handed out.
#pragma once

#include <functional>

#include "tuva/host/storage.h"

namespace tuva::storage {

// Replaces every value of the tree that has "assword" in its name, or stands below a node that has. Throws.
void ReplacePasswords(IStorage& node, const std::function<variant_t(const variant_t& password)>& replacement);

}  // namespace tuva::storage
