#include "bl/core/install_marker.h"

#include <algorithm>

#include "tuva/registry.h"
#include "tuva/scrambled_name.h"
#include "tuva/text.h"

namespace product_platform {

using tuva::string16_t;

string16_t GetInstallMarkerKeyName(std::string_view marker) {
    return tuva::ScrambleName(tuva::text::Cast<string16_t>(marker), u"qmx");
}

std::vector<InstallMarkerRoot> GetInstallMarkerRoots(std::string_view registryRoot) {
    if (!registryRoot.empty())
        return {{winapi::HKEY_LOCAL_MACHINE, tuva::text::Cast<string16_t>(registryRoot)}};
    return {{winapi::HKEY_CLASSES_ROOT, u"CLSID\\{5D0C7E92-41B8-4A6F-93D5-E8F27B10C634}"},
            {winapi::HKEY_LOCAL_MACHINE, u"Software\\NorvaneLab"}};
}

bool IsInstallMarkerPresent(std::string_view marker, std::string_view registryRoot) {
    if (marker.empty()) return false;
    const string16_t name = GetInstallMarkerKeyName(marker);
    return std::ranges::any_of(GetInstallMarkerRoots(registryRoot), [&](const InstallMarkerRoot& root) {
        tuva::windows::RegKey key;
        return Succeeded(key.OpenForRead(root.hive, root.path + u"\\" + name));
    });
}

}  // namespace product_platform
