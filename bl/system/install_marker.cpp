#include "bl/system/install_marker.h"

#include <algorithm>

#include "tuva/text.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/scrambled_name.h"
#include "winapi/base.h"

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

winapi::LSTATUS DeleteInstallMarker(std::string_view marker, std::string_view registryRoot) {
    constexpr winapi::LSTATUS kBadArguments = 160;
    if (marker.empty()) return kBadArguments;
    const string16_t name = GetInstallMarkerKeyName(marker);
    for (const InstallMarkerRoot& root : GetInstallMarkerRoots(registryRoot)) {
        winapi::HKEY key;
        winapi::LSTATUS error =
            winapi::RegOpenKeyExW(root.hive, root.path.c_str(), 0, winapi::KEY_ENUMERATE_SUB_KEYS, &key);
        if (!error) {
            error = winapi::RegDeleteKeyW(key, name.c_str());
            winapi::RegCloseKey(key);
        }
        if (error && error != winapi::ERROR_FILE_NOT_FOUND) return error;
    }
    return 0;
}

}  // namespace product_platform
