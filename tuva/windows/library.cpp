#include "tuva/windows/library.h"

#include "read_text.h"
#include "tuva/paths.h"

namespace tuva::windows {

result_t LoadModule(std::u16string_view path, Module& module) {
    Module loaded(winapi::LoadLibraryW(string16_t(path).c_str()));
    if (!loaded) return ResultCodeFromLastError();
    module = std::move(loaded);
    return sOk;
}

result_t GetModuleHandle(std::u16string_view name, winapi::HMODULE& module) {
    const winapi::HMODULE found = winapi::GetModuleHandleW(string16_t(name).c_str());
    if (found == winapi::HMODULE{}) return ResultCodeFromLastError();
    module = found;
    return sOk;
}

result_t GetModuleHandleFromAddress(const void* address, winapi::HMODULE& module) {
    module = {};
    if (!address) return sOk;
    constexpr winapi::DWORD kFlags =
        winapi::GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | winapi::GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT;
    return winapi::GetModuleHandleExW(kFlags, static_cast<const winapi::WCHAR*>(address), &module)
               ? sOk
               : ResultCodeFromLastError();
}

result_t GetModuleFileName(winapi::HMODULE module, string16_t& path) {
    return ReadText(path, [&](winapi::WCHAR* buffer, winapi::DWORD size) {
        const winapi::DWORD length = winapi::GetModuleFileNameW(module, buffer, size);
        return length == size ? 2 * size : length;  // a truncated name fills the buffer
    });
}

result_t GetOwnFileName(string16_t& path) {
    winapi::HMODULE module{};
    const result_t found = GetModuleHandleFromAddress(reinterpret_cast<const void*>(&GetOwnFileName), module);
    return Succeeded(found) ? GetModuleFileName(module, path) : found;
}

result_t GetDllDirectory(string16_t& path) {
    const auto read =
        winapi::GetExport<decltype(winapi::GetDllDirectoryW)>(u"kernel32.dll", "GetDllDirectoryW");
    if (!read) return ResultCodeFromLastError();
    path.clear();
    return ReadText(path, [&](winapi::WCHAR* buffer, winapi::DWORD size) { return read(size, buffer); });
}

result_t GetExecutableDirectory(string16_t& folder) {
    string16_t program;
    const result_t result = GetModuleFileName({}, program);
    if (Succeeded(result)) folder = filesystem::GetParentPath(program);
    return result;
}

}  // namespace tuva::windows
