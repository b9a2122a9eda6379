#include "tuva/windows/protected_folder.h"

#include <algorithm>
#include <cstring>

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/without_links.h"
#include "winapi/files.h"
#include "winapi/open_files.h"

namespace tuva::filesystem {
namespace {

using namespace security;
using windows::Handle;

AclPtr MakeList() {
    // Windows would store generic rights as specific ones, and IsSameList would reject the list.
    constexpr std::uint32_t kAll = 0x1F01FF, kReadAndRun = 0x1200A9;
    AclBuilder list;
    list.AddAllowed(WellKnownPrincipal::LocalSystem, kAll);
    list.AddAllowed(WellKnownPrincipal::Administrators, kAll);
    list.AddAllowed(WellKnownPrincipal::Users, kReadAndRun);
    return list.Build();
}

result_t OpenFolder(const string16_t& path, Handle& folder) {
    return OpenFileWithoutLinks(path, winapi::READ_CONTROL | winapi::FILE_READ_DATA,
                                winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE,
                                winapi::FILE_FLAG_BACKUP_SEMANTICS, folder);
}

bool IsSameList(const winapi::ACL* found, const winapi::ACL& wanted) {
    return found && found->AceCount == wanted.AceCount && found->AclSize >= wanted.AclSize &&
           std::memcmp(found + 1, &wanted + 1, wanted.AclSize - sizeof(wanted)) == 0;
}

bool IsOwnerTrusted(const void* owner) {
    return std::ranges::any_of(
        std::array{WellKnownPrincipal::LocalSystem, WellKnownPrincipal::Administrators}, [&](auto kind) {
            PrincipalId trusted;
            Check(GetWellKnownPrincipalSid(kind, trusted));
            return winapi::EqualSid(owner, trusted.data()) != 0;
        });
}

struct Security {
    void* owner = nullptr;
    winapi::ACL* list = nullptr;
    windows::LocalPtr<void> descriptor;  // contains both
};

Security GetSecurity(const Handle& folder) {
    Security found;
    void* descriptor = nullptr;
    const winapi::DWORD error =
        winapi::GetSecurityInfo(folder.get(), winapi::SE_FILE_OBJECT,
                                winapi::OWNER_SECURITY_INFORMATION | winapi::DACL_SECURITY_INFORMATION,
                                &found.owner, nullptr, &found.list, nullptr, &descriptor);
    Check(windows::ResultCodeFromSystemError(error));
    found.descriptor = windows::LocalPtr<void>(descriptor);
    return found;
}

bool IsProtected(const Handle& folder, const winapi::ACL& wanted) {
    const Security found = GetSecurity(folder);
    return IsOwnerTrusted(found.owner) && IsSameList(found.list, wanted);
}

}  // namespace

bool IsOwnedByOthers(const Handle& folder, const PrincipalId& user) {
    const Security found = GetSecurity(folder);
    return !winapi::EqualSid(found.owner, user.data()) && !IsOwnerTrusted(found.owner);
}

Handle HoldProtectedFolderOf(std::u16string_view path) {
    constexpr int kAttempts = 3;  // another user may recreate the folder first
    const AclPtr list = MakeList();
    const SecurityAttributes attributes(MakeList());
    Check(attributes.get() != nullptr);
    // Also keep the parent open, so that the removed folder is never behind a link.
    const string16_t name = GetParentPath(path), parent = GetParentPath(name);
    Handle above, folder;
    Check(CreateDirectories(parent));
    Check(OpenFolder(parent, above));
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        // Create the folder with its list, so that others can't add files before the list is set.
        if (!winapi::CreateDirectoryW(name.c_str(), attributes.get()) &&
            winapi::GetLastError() != winapi::ERROR_ALREADY_EXISTS)
            throw ResultCodeException(windows::ResultCodeFromLastError());
        const result_t opened = OpenFolder(name, folder);
        if (Succeeded(opened) && IsProtected(folder, *list)) return folder;
        if (opened != eAccessDenied) Check(opened);
        folder = Handle();
        Check(RemoveWhateverIsAt(name));
    }
    throw ResultCodeException(eAccessDenied);
}

}  // namespace tuva::filesystem
