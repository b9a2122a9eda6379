// Marks that an installation leaves until the computer restarts.
#pragma once

#include <vector>

#include "tuva/string.h"
#include "winapi/registry.h"

namespace product_platform {

// The key of a mark, and the name of other things that it stands for: another one on every computer.
tuva::string16_t GetInstallMarkerKeyName(std::string_view marker);

struct InstallMarkerRoot {
    winapi::HKEY hive;
    tuva::string16_t path;
};
// Where marks may be: below the given key of HKEY_LOCAL_MACHINE, or where the maker's products put them.
std::vector<InstallMarkerRoot> GetInstallMarkerRoots(std::string_view registryRoot);

// A mark that can't be read counts as absent.
bool IsInstallMarkerPresent(std::string_view marker, std::string_view registryRoot);
// From every root, until one refuses. Answers a Windows error; a mark that is absent is none.
winapi::LSTATUS DeleteInstallMarker(std::string_view marker, std::string_view registryRoot);

}  // namespace product_platform
