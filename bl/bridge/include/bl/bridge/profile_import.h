// Imports profiles from the Windows registry.
#pragma once

#include "ostrel/task_manager.h"

namespace bl::bridge {

// Imports a key such as "HKEY_LOCAL_MACHINE\Software\X\Updater" into the existing profile with its name, or
// into "Product" if its name is the product's ID. If the root is in capitals, also imports all "profiles"
// below the key. Missing keys and failed profiles are only traced. Throws if the path has no subkey, or if
// the key can't be read.
void ImportProfileFromRegistry(ost::ITaskManager& taskManager, std::u16string_view path);

}  // namespace bl::bridge
