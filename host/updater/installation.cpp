#include "installation.h"

#include "bl/partner/upgrade_code.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "replaced_files.h"
#include "winapi/installer.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/registry.h"

namespace host::updater {
namespace {

// Only reports failures, because the product can run on the existing files, and the next update tries again.
void UndoInterruptedUpdate() {
    try {
        ReplacedFiles();
    } catch (const std::exception& error) {
        winapi::Notice("The last update may be incomplete: " + PlainWords(error) + ".");
    }
}

void RegisterWithInstaller() {
    winapi::DWORD size = 0;
    const auto known = winapi::MsiGetProductInfoW(kProductCode, u"VersionString", nullptr, &size);
    if (known != winapi::ERROR_UNKNOWN_PRODUCT) return;
    const auto version =
        winapi::Machine::Current().registry().GetText(PathIn(u"HKLM", kEnvironmentKey), u"ProductVersion");
    winapi::AddInstallerProduct(
        {kProductCode, UpgradeCodeOf(vx_product::id::Vesp), version.value_or(u""), kProductFolder});
}

void InstallPatchFamily() {
    winapi::Machine& machine = winapi::Machine::Current();
    machine.files().MakeFolder(kPatchFolder);
    const std::u16string watcher = PathIn(PathIn(u"HKLM", kProductKey), u"data\\MspWatcher");
    if (machine.registry().GetText(watcher, u"PatchFamilies")) return;
    machine.registry().SetText(watcher, kPatchFamily, kProductCode + std::u16string(u";%PatchFolder%;"));
    machine.registry().SetText(watcher, u"PatchFamilies", kPatchFamily);
}

}  // namespace

void Install() {
    UndoInterruptedUpdate();
    InstallBuildLibrary();
    RegisterWithInstaller();
    InstallPatchFamily();
    InstallFile(kDataFolder, u"csprmz.xms", "<Settings/>");  // the vendor changes it through updates
}

}  // namespace host::updater
