/*
 * Opens, lists and deletes files by path while refusing links, and makes up temporary paths. Files
 * are opened through a call that checks for links, and deletion then uses the resulting handle
 * instead of the path. Two searches share one listing loop: a strict one for a single folder,
 * which throws on errors, and a tolerant one for a whole tree. The functions keep no state between
 * calls.
 */
#include "report_folders.h"

#include <deque>

#include "tuva/guid.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/system.h"
#include "tuva/windows/temp_folder.h"
#include "tuva/windows/without_links.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using tuva::result_t;
using tuva::string16_t;

constexpr std::size_t kLongestPath = 260;

// Returns the code that ended the loop, which is never sOk, even after a complete listing. Files
// found before an error stay in `files`.
result_t List(std::u16string_view folder, const Paths& masks, Paths& files,
              std::deque<string16_t>* subfolders = nullptr) {
    fs::FindHandle find;
    result_t result = find.FindFirst(folder);
    for (; result == tuva::sOk; result = find.FindNext()) {
        const string16_t name = find.GetFileName();
        const auto fits = [&](const string16_t& mask) { return fs::MatchPathWithMask(name, mask); };
        // A file is added once, even if several masks fit.
        if (find.IsFile() && std::ranges::any_of(masks, fits)) files.push_back(fs::JoinPath(folder, name));
        // Without the test for "." and "..", a recursive search would come back to the same
        // folders forever.
        if (subfolders && find.IsFolder() && !fs::IsDots(name))
            subfolders->push_back(fs::JoinPath(folder, name));
    }
    return result;
}

}  // namespace

result_t DeleteFileWithoutLinks(std::u16string_view path, tuva::ITracer* tracer) {
    tuva::windows::Handle file;
    // Shares only reading, so this fails while another process has the file open for writing.
    result_t result = fs::OpenFileWithoutLinks(path, winapi::GENERIC_READ | winapi::DELETE,
                                               winapi::FILE_SHARE_READ, 0, file);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 500) << "Failed to open file " << path << " without links, error - " << result;
        return result;
    }
    // Deletes through the checked handle, because the path could lead to a different file by now.
    result = fs::DeleteByHandle(file);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 500) << "Failed to delete file " << path << ", error - " << result;
    }
    return result;
}

tuva::windows::Handle OpenFileForReadWrite(std::u16string_view path) {
    tuva::windows::Handle file;
    std::ignore =
        fs::OpenFileWithoutLinks(path, winapi::GENERIC_READ | winapi::GENERIC_WRITE, kShareAll, 0, file);
    return file;
}

bool ShouldProceedFolderRemoving(std::u16string_view folder) {
    if (folder.empty()) return false;
    std::uint32_t attributes = 0;
    if (fs::IsMissing(fs::GetFileAttributes(folder, attributes))) return false;
    if (!(attributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT)) return true;
    // The result doesn't matter: even if the link is still there, the caller must not enter it.
    std::ignore = fs::RemoveLink(folder);
    return false;
}

Paths FindFiles(std::u16string_view folder, const Paths& masks) {
    Paths files;
    if (!ShouldProceedFolderRemoving(folder)) return files;
    const result_t result = List(folder, masks, files);
    // Possible although the check above passed, if the folder is deleted in between.
    if (result == tuva::ePathNotFound) throw tuva::Exception(u"Folder does not exist");
    tuva::Check(result);
    return files;
}

Paths FindFilesRecursive(std::u16string_view folder, const Paths& masks) {
    tuva::Check(fs::IsExists(folder) == tuva::sOk);
    Paths files;
    // List appends to the queue while it still reads the path of the front element. This works
    // because `push_back` on a deque keeps references to its elements valid, while a vector could
    // move them. The front is removed only after its listing, and a failed listing doesn't end the
    // search.
    for (std::deque<string16_t> queue{string16_t(folder)}; !queue.empty(); queue.pop_front())
        std::ignore = List(queue.front(), masks, files, &queue);
    return files;
}

result_t ReadSize(const tuva::windows::Handle& file, std::uint64_t& size) {
    winapi::LONGLONG found;
    if (!winapi::GetFileSizeEx(file.get(), &found)) return tuva::windows::ResultCodeFromLastError();
    size = static_cast<std::uint64_t>(found);
    return tuva::sOk;
}

result_t GetTemporaryFolder(string16_t& folder) {
    string16_t path;
    const result_t result = fs::GetTempFolder(path);
    // Return the long name, because the check for links rejects short names.
    return Failed(result) ? result : fs::GetLongPath(path, folder);
}

result_t MakeTempFilePath(std::u16string_view prefix, string16_t& path) {
    string16_t folder;
    const result_t result = GetTemporaryFolder(folder);
    // Turns the various codes for a missing folder into a single one for callers.
    if (Failed(result)) return fs::IsMissing(result) ? tuva::ePathNotFound : result;
    path = fs::JoinPath(folder,
                        string16_t(prefix) + tuva::text::Cast<string16_t>(tuva::FormatGuid(tuva::NewGuid())));
    // 260 characters pass and 261 don't, unless the path starts with two backslashes. `path` is
    // set in both cases.
    return path.size() > kLongestPath && !path.starts_with(u"\\\\") ? tuva::eBufferTooSmall : tuva::sOk;
}

std::uint64_t MonotonicNowMs() {
    // This counter runs in DateTime ticks, so it is divided by the number of ticks in a
    // millisecond.
    return tuva::GetTickCount64() / (tuva::DateTime::kPerSecond / 1000);
}

}  // namespace bl::error_reports
