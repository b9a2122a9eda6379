// Files and folders by their paths.
#pragma once

#include "tuva/string.h"
#include "winapi/files.h"

namespace tuva::filesystem {

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes);
// 1 when there is nothing.
result_t IsExists(std::u16string_view path);

result_t MoveFile(std::u16string_view from, std::u16string_view to);
result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists);

result_t GetCurrentDirectory(string16_t& path);
result_t GetWindowsDirectory(string16_t& path);
result_t GetFullPath(std::u16string_view path, string16_t& full);
// A folder that the shell knows by number (CSIDL), as it is for the token or else the caller. Throws.
string16_t GetFolderPath(int folder, winapi::HANDLE token = {});

}  // namespace tuva::filesystem
