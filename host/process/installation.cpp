#include "host/process/installation.h"

#include "host/process/require.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/remove.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"
#include "winapi/security.h"

namespace host {
namespace {

thread_local bool isUpgrade = false;

}  // namespace

std::u16string PathIn(std::u16string_view folder, std::u16string_view name) {
    return std::u16string(folder).append(u"\\").append(name);
}

void RemoveFolderOfUser(std::u16string_view folder) {
    const winapi::Files& files = winapi::Machine::Current().files();
    if (!files.Exists(folder)) return;
    const std::string owner = files.SecurityOf(folder).owner;  // empty if the system owns it
    if (owner.empty() || owner == winapi::kLocalSystem || owner == winapi::kAdministrators) return;
    Require(tuva::filesystem::RemoveWhateverIsAt(folder), "the installation can't remove " +
                                                              std::string(tuva::text::Utf16ToUtf8(folder)) +
                                                              ", which a user created before it");
}

void InstallFolder(std::u16string_view folder, Readers readers) {
    constexpr winapi::BYTE kToAllBelow = winapi::OBJECT_INHERIT_ACE | winapi::CONTAINER_INHERIT_ACE;
    constexpr winapi::DWORD kAll = 0x1F01FF, kReadAndRun = 0x1200A9;
    winapi::SecurityInfo wanted{
        .owner = winapi::kAdministrators,
        .hasDacl = true,
        .isProtected = true,
        .entries = {{.flags = kToAllBelow, .mask = kAll, .sid = winapi::kLocalSystem},
                    {.flags = kToAllBelow, .mask = kAll, .sid = winapi::kAdministrators}}};
    if (readers == Readers::Users)
        wanted.entries.push_back({.flags = kToAllBelow, .mask = kReadAndRun, .sid = winapi::kUsers});
    winapi::Files& files = winapi::Machine::Current().files();
    files.MakeFolder(folder);
    const winapi::SecurityInfo found = files.SecurityOf(folder);
    if (!found.isProtected || found.entries != wanted.entries || found.owner != wanted.owner)
        files.SetSecurity(folder, wanted);
}

void InstallVariable(std::u16string_view name, std::u16string_view value) {
    winapi::Registry& registry = winapi::Machine::Current().registry();
    const std::u16string key = PathIn(u"HKLM", kEnvironmentKey);
    if (!registry.GetText(key, name)) registry.SetText(key, name, value);
}

void InstallFile(std::u16string_view folder, std::u16string_view name, std::string_view content) {
    winapi::Files& files = winapi::Machine::Current().files();
    const std::u16string path = PathIn(folder, name);
    if (!files.Exists(path) || (isUpgrade && folder.starts_with(kProductFolder))) files.Write(path, content);
}

void InstallOver(const std::function<void()>& install) {
    const tuva::AtScopeEnd end([] { isUpgrade = false; });
    isUpgrade = true;
    install();
}

}  // namespace host
