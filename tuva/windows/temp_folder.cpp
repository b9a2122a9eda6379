/*
 * Fetches the temporary folder and the long form of a path, while ReadText supplies the buffer for
 * both.
 */
#include "tuva/windows/temp_folder.h"

#include "read_text.h"
#include "winapi/files.h"
#include "winapi/known_folders.h"

namespace tuva::filesystem {

result_t GetTempFolder(string16_t& path) {
    return windows::ReadText(
        path, [](winapi::WCHAR* buffer, winapi::DWORD size) { return winapi::GetTempPathW(size, buffer); });
}

result_t GetLongPath(std::u16string_view path, string16_t& longPath) {
    // The call needs a terminated string, which a string_view does not guarantee.
    const string16_t name(path);
    return windows::ReadText(longPath, [&](winapi::WCHAR* buffer, winapi::DWORD size) {
        return winapi::GetLongPathNameW(name.c_str(), buffer, size);
    });
}

}  // namespace tuva::filesystem
