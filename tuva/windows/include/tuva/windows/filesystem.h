// Checks, reads, moves, and deletes files and folders by path.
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
// Returns 1 if the path doesn't exist.
result_t IsExists(std::u16string_view path);
// Returns true if a call failed because the file or its folder is missing. After other failures, the file may
// exist.
constexpr bool IsMissing(result_t result) {
    return result == eFileNotFound || result == ePathNotFound;
}

bool Exists(std::u16string_view path);  // throws if the check fails
// Returns false for folders and links.
bool IsPlainFile(std::u16string_view path);

// Also accepts folders, like GetFileTimes.
result_t GetFileSize(std::u16string_view path, std::uint64_t& size);
struct FileTimes {
    DateTime created, written, accessed;
};
result_t GetFileTimes(std::u16string_view path, FileTimes& times);

struct DiskSpace {
    std::uint64_t total = 0;
    std::uint64_t available = 0;  // to the calling user
};
result_t GetAvailableSpace(std::u16string_view folder, DiskSpace& space);

// Reads everything or nothing. Throws CheckFailedException if the file isn't smaller than `maximumSize`.
result_t LoadFileContents(std::u16string_view path, vector_t<std::uint8_t>& content,
                          std::uint32_t maximumSize);

// Creates missing parents, too. Succeeds if the folder exists, but fails if a file has its path.
result_t CreateDirectories(std::u16string_view path);

result_t MoveFile(std::u16string_view from, std::u16string_view to);
result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists);
result_t DeleteFile(std::u16string_view path);

result_t GetCurrentDirectory(string16_t& path);
result_t GetWindowsDirectory(string16_t& path);
result_t GetSystemDirectory(string16_t& path);
result_t GetFullPath(std::u16string_view path, string16_t& full);
string16_t GetFullPath(std::u16string_view path);  // throws SystemException
// Returns a folder by its number (CSIDL), for the token's user or else the caller. Throws on failure.
string16_t GetFolderPath(int folder, winapi::HANDLE token = {});
// Returns the CSIDL of a FOLDERID. Throws 0x8000004C for unknown folders.
int FolderNumberFromKnownFolder(const winapi::GUID& folder);
// Returns a folder for the caller. Uses the CSIDL on older systems. Throws on failure.
string16_t GetKnownFolderPath(const winapi::GUID& folder);

}  // namespace tuva::filesystem
