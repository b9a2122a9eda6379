#include "tuva/filesystem.h"

#include "read_text.h"
#include "tuva/exception.h"
#include "winapi/shell.h"

namespace tuva::filesystem {
namespace {

result_t Outcome(winapi::BOOL succeeded) {
    return succeeded ? sOk : windows::ResultCodeFromLastError();
}

}  // namespace

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes) {
    const winapi::DWORD found = winapi::GetFileAttributesW(string16_t(path).c_str());
    if (found == winapi::INVALID_FILE_ATTRIBUTES) return windows::ResultCodeFromLastError();
    attributes = found;
    return sOk;
}

result_t IsExists(std::u16string_view path) {
    std::uint32_t attributes;
    const result_t result = GetFileAttributes(path, attributes);
    return result == eFileNotFound || result == ePathNotFound ? sFalse : result;
}

result_t MoveFile(std::u16string_view from, std::u16string_view to) {
    return Outcome(winapi::MoveFileW(string16_t(from).c_str(), string16_t(to).c_str()));
}

result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists) {
    return Outcome(winapi::CopyFileW(string16_t(from).c_str(), string16_t(to).c_str(), failIfExists));
}

result_t GetCurrentDirectory(string16_t& path) {
    return windows::ReadText(path, [](winapi::WCHAR* buffer, winapi::DWORD size) {
        return winapi::GetCurrentDirectoryW(size, buffer);
    });
}

result_t GetWindowsDirectory(string16_t& path) {
    return windows::ReadText(path, &winapi::GetWindowsDirectoryW);
}

result_t GetFullPath(std::u16string_view path, string16_t& full) {
    const string16_t name(path);
    const auto read = [&](winapi::WCHAR* buffer, winapi::DWORD size) {
        return winapi::GetFullPathNameW(name.c_str(), size, buffer, nullptr);
    };
    return windows::ReadText(full, read, 2, eUnspecifiedError);
}

string16_t GetFolderPath(int folder, winapi::HANDLE token) {
    winapi::WCHAR path[261] = {};
    Check(winapi::SHGetFolderPathW({}, folder, token, winapi::SHGFP_TYPE_CURRENT, path) >= 0);
    return path;
}

}  // namespace tuva::filesystem
