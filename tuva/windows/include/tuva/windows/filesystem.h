// Files and folders by their paths.
#pragma once

#include "tuva/datetime.h"
#include "tuva/string.h"
#include "tuva/vector.h"
#include "winapi/files.h"

namespace winapi {
struct GUID;
}

namespace tuva::filesystem {

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes);
// 1 when there is nothing.
result_t IsExists(std::u16string_view path);
// Whether a call has failed for want of the file or its folder. Any other failure leaves that open.
constexpr bool IsMissing(result_t result) {
    return result == eFileNotFound || result == ePathNotFound;
}

bool Exists(std::u16string_view path);  // throws if that can't be found out
// Neither a folder nor a link.
bool IsPlainFile(std::u16string_view path);

// Of a file or folder.
result_t GetFileSize(std::u16string_view path, std::uint64_t& size);
struct FileTimes {
    DateTime created, written, accessed;
};
result_t GetFileTimes(std::u16string_view path, FileTimes& times);

struct DiskSpace {
    std::uint64_t total = 0;
    std::uint64_t available = 0;  // to the caller
};
result_t GetAvailableSpace(std::u16string_view folder, DiskSpace& space);

// All or nothing. Throws CheckFailedException for a file that isn't smaller than `maximumSize`.
result_t LoadFileContents(std::u16string_view path, vector_t<std::uint8_t>& content,
                          std::uint32_t maximumSize);

// With its missing parents. A folder that is there already is no failure; a file in its place is.
result_t CreateDirectories(std::u16string_view path);

result_t MoveFile(std::u16string_view from, std::u16string_view to);
result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists);
result_t DeleteFile(std::u16string_view path);

result_t GetCurrentDirectory(string16_t& path);
result_t GetWindowsDirectory(string16_t& path);
result_t GetSystemDirectory(string16_t& path);
result_t GetFullPath(std::u16string_view path, string16_t& full);
string16_t GetFullPath(std::u16string_view path);  // throws SystemException
// A folder that the shell knows by number (CSIDL), as it is for the token or else the caller. Throws.
string16_t GetFolderPath(int folder, winapi::HANDLE token = {});
// That number for a FOLDERID. Throws 0x8000004C for those that the product has no use for.
int FolderNumberFromKnownFolder(const winapi::GUID& folder);
// A folder by its FOLDERID, as it is for the caller. Older systems are asked by that number. Throws.
string16_t GetKnownFolderPath(const winapi::GUID& folder);

}  // namespace tuva::filesystem
