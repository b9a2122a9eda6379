// The library that reports the installed build.
#include "bl/updater/custom_build_library.h"
#include "host/process/installation.h"
#include "installation.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"

namespace host::updater {
namespace {

using namespace custom_build;

constexpr AppInfoBlock Build(const char* name, std::uint32_t applicationId) {
    return {.name = name, .year = 2026, .month = 1, .day = 5, .applicationId = applicationId};
}

bool ListBuilds(const tuva::string16_t*, Records* records, CustomBuildInfoVersion* version) {
    *records = {{.productType = "vesp",
                 .appInfo = Build("Norvane VPN (preview)", 2127),
                 .releaseAppInfo = Build("Norvane VPN", 2126)}};
    *version = kVersion;
    return true;
}

}  // namespace

void InstallBuildLibrary() {
    winapi::Machine& machine = winapi::Machine::Current();
    InstallFile(kProductFolder, kLibraryName, winapi::MakeImageFile({.version = "21.26.1.404"}));
    // A damaged file exports nothing.
    const std::u16string path = PathIn(kProductFolder, kLibraryName);
    if (winapi::ImageFile image; winapi::ReadImageFile(machine.files().Read(path), image))
        machine.modules().Add(path, {{"GetAPIs", &ListBuilds}});
}

}  // namespace host::updater
