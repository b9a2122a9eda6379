#include "winapi/shell.h"

#include "kernel.h"

namespace winapi {
namespace {

constexpr struct {
    int number;
    const WCHAR* path;
} kFolders[] = {
    {CSIDL_COMMON_PROGRAMS, u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs"},
    {CSIDL_COMMON_APPDATA, u"C:\\ProgramData"},
    {CSIDL_WINDOWS, u"C:\\Windows"},
    {CSIDL_SYSTEM, u"C:\\Windows\\System32"},
    {CSIDL_PROGRAM_FILES, u"C:\\Program Files"},
    {CSIDL_SYSTEMX86, u"C:\\Windows\\SysWOW64"},
    {CSIDL_PROGRAM_FILESX86, u"C:\\Program Files (x86)"},
};

HRESULT ToHresult(DWORD error) {
    return static_cast<HRESULT>(0x80070000 | error);
}

}  // namespace

HRESULT SHGetFolderPathW(HANDLE, int folder, HANDLE, DWORD, WCHAR* path) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    for (const auto& [number, known] : kFolders) {
        if (number != folder) continue;
        Parts().files.MakeFolder(known);
        CopyText(known, path, 260);
        return 0;
    }
    return ToHresult(ERROR_INVALID_PARAMETER);
}

}  // namespace winapi
