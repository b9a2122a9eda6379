// Handles files in folders that users can write to. Never opens or deletes files behind links.
#pragma once

#include <vector>

#include "tuva/string.h"
#include "tuva/windows/handle.h"
#include "winapi/files.h"

namespace tuva {
struct ITracer;
}

namespace bl::error_reports {

using Paths = std::vector<tuva::string16_t>;

inline constexpr winapi::DWORD kShareAll =
    winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE | winapi::FILE_SHARE_DELETE;

tuva::result_t DeleteFileWithoutLinks(std::u16string_view path, tuva::ITracer* tracer);
// Returns an empty handle on failure. Shares the file with other processes.
tuva::windows::Handle OpenFileForReadWrite(std::u16string_view path);

// Returns whether the folder exists. If it is a link, removes the link and returns false.
bool ShouldProceedFolderRemoving(std::u16string_view folder);

// Returns the folder's own files, or none if it is missing or a link. Removes such a link. Throws if the
// folder can't be listed.
Paths FindFiles(std::u16string_view folder, const Paths& masks);
// Returns the files of a folder and its subfolders, level by level. Skips links, and folders that can't be
// listed, but follows `folder` itself if it is a link. Throws if `folder` is missing.
Paths FindFilesRecursive(std::u16string_view folder, const Paths& masks);

tuva::result_t ReadSize(const tuva::windows::Handle& file, std::uint64_t& size);

// Returns the process's temporary folder, which must exist.
tuva::result_t GetTemporaryFolder(tuva::string16_t& folder);
// Returns an unused path there, such as "dw00112233-4455-6677-8899-AABBCCDDEEFF". Doesn't create the file.
tuva::result_t MakeTempFilePath(std::u16string_view prefix, tuva::string16_t& path);

std::uint64_t MonotonicNowMs();

}  // namespace bl::error_reports
