// Files in folders that users can write to: no link is followed, and none is entered.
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
// Empty when it can't be opened. It stands in nobody's way.
tuva::windows::Handle OpenFileForReadWrite(std::u16string_view path);

// Whether there is a folder to look into. A link in its place is removed.
bool ShouldProceedFolderRemoving(std::u16string_view folder);

// The files of one folder. Throws when it can't be listed.
Paths FindFiles(std::u16string_view folder, const Paths& masks);
// Those of a tree, level by level; what can't be listed is left out. Throws when the folder is missing.
Paths FindFilesRecursive(std::u16string_view folder, const Paths& masks);

tuva::result_t ReadSize(const tuva::windows::Handle& file, std::uint64_t& size);

// That of the process, which has to exist.
tuva::result_t GetTemporaryFolder(tuva::string16_t& folder);
// A new name in it, such as "dw00112233-4455-6677-8899-AABBCCDDEEFF". There is no such file yet.
tuva::result_t MakeTempFilePath(std::u16string_view prefix, tuva::string16_t& path);

// For time limits.
std::uint64_t MonotonicNowMs();

}  // namespace bl::error_reports
