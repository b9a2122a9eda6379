#include "winapi/shell.h"

#include <cstdlib>

#include "com_object.h"
#include "kernel.h"
#include "winapi/known_folders.h"

namespace winapi {
namespace {

constexpr struct {
    int number;
    const GUID* id;
    const WCHAR* path;
} kFolders[] = {
    {CSIDL_COMMON_PROGRAMS, nullptr, u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs"},
    {CSIDL_COMMON_APPDATA, &FOLDERID_ProgramData, u"C:\\ProgramData"},
    {CSIDL_WINDOWS, &FOLDERID_Windows, u"C:\\Windows"},
    {CSIDL_SYSTEM, &FOLDERID_System, u"C:\\Windows\\System32"},
    {CSIDL_PROGRAM_FILES, &FOLDERID_ProgramFiles, u"C:\\Program Files"},
    {CSIDL_SYSTEMX86, &FOLDERID_SystemX86, u"C:\\Windows\\SysWOW64"},
    {CSIDL_PROGRAM_FILESX86, &FOLDERID_ProgramFilesX86, u"C:\\Program Files (x86)"},
};

std::u16string PathOf(const GUID& folder) {
    if (folder == FOLDERID_Desktop) {
        const auto account = Parts().accounts.FindSid(CurrentThread().EffectiveToken().user);
        return account && account->kind == Account::Kind::User
                   ? u"C:\\Users\\" + account->name + u"\\Desktop"
                   : u"C:\\Windows\\System32\\config\\systemprofile\\Desktop";
    }
    for (const auto& [number, id, path] : kFolders)
        if (id && *id == folder) return path;
    return {};
}

}  // namespace

HRESULT SHGetFolderPathW(HANDLE, int folder, HANDLE, DWORD, WCHAR* path) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    for (const auto& [number, id, known] : kFolders) {
        if (number != folder) continue;
        if (const DWORD error = DiskError([&] { Parts().files.MakeFolder(known); })) return ToHresult(error);
        CopyText(known, path, 260);
        return 0;
    }
    return ToHresult(ERROR_INVALID_PARAMETER);
}

HRESULT SHGetKnownFolderPath(const GUID& folder, DWORD, HANDLE, WCHAR** path) {
    *path = nullptr;
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    const std::u16string known = PathOf(folder);
    if (known.empty()) return ToHresult(ERROR_FILE_NOT_FOUND);
    if (const DWORD error = DiskError([&] { Parts().files.MakeFolder(known); })) return ToHresult(error);
    const auto size = static_cast<DWORD>(known.size() + 1);
    *path = static_cast<WCHAR*>(std::calloc(size, sizeof(WCHAR)));
    if (!*path) return E_FAIL;
    CopyText(known, *path, size);
    return S_OK;
}

DWORD GetTempPathW(DWORD size, WCHAR* buffer) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    Process& process = *CurrentThread().process;
    std::scoped_lock lock(process.mutex);
    const auto variable = process.environment.find(u"TEMP");
    std::u16string path = variable == process.environment.end() ? u"C:\\Windows" : variable->second;
    if (!path.ends_with(u'\\')) path += u'\\';
    return CopyText(path, buffer, size);
}

}  // namespace winapi
