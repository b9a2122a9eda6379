// Takes profiles over from the Windows registry.
#pragma once

#include "ostrel/task_manager.h"

namespace bl::bridge {

// From a key such as "HKEY_LOCAL_MACHINE\Software\X\Updater", with its "settings", and all "profiles" below
// it. Each replaces the profile of its name; one that fails is traced and skipped. Throws for a path that
// names no key, and for a branch that can't be read.
void ImportProfileFromRegistry(ost::ITaskManager& taskManager, std::u16string_view path);

}  // namespace bl::bridge
