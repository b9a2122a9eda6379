// Markers that installations leave in the registry.
#pragma once

#include <vector>

#include "tuva/string.h"
#include "winapi/registry.h"

namespace product_platform {

// Returns the name of a marker's key, or of an event that serves as a marker. The name depends on the
// computer's name.
tuva::string16_t GetInstallMarkerKeyName(std::string_view marker);

struct InstallMarkerRoot {
    winapi::HKEY hive;
    tuva::string16_t path;
};
// Returns where markers can be: below the given key of HKEY_LOCAL_MACHINE or, by default, where the vendor's
// products put them.
std::vector<InstallMarkerRoot> GetInstallMarkerRoots(std::string_view registryRoot);

// Returns false if the marker can't be read.
bool IsInstallMarkerPresent(std::string_view marker, std::string_view registryRoot);
// Deletes the marker from all roots, but stops at the first failure. Returns the Windows error. A missing
// marker isn't a failure.
winapi::LSTATUS DeleteInstallMarker(std::string_view marker, std::string_view registryRoot);

}  // namespace product_platform
