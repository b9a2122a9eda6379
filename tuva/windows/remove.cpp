#include "tuva/windows/remove.h"

#include <set>

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/temp_folder.h"
#include "tuva/windows/without_links.h"

namespace tuva::filesystem {
namespace {

// Converts a path to the form of an open file's path: absolute, without short names.
string16_t GetFinalForm(std::u16string_view path) {
    string16_t full, longPath;
    if (Failed(GetFullPath(path, full))) full = path;
    NormalizePath(full);
    return Failed(GetLongPath(full, longPath)) ? full : longPath;
}

// Deletes a file, an empty folder, or a link. Users can replace folders with links at any time, even after a
// check, so only the path of the open handle counts.
result_t Delete(std::u16string_view path) {
    constexpr std::uint32_t kShareAll =
        winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE | winapi::FILE_SHARE_DELETE;
    windows::Handle file;
    const result_t opened = OpenBehindNoLink(GetFinalForm(path), winapi::DELETE, kShareAll,
                                             winapi::FILE_FLAG_BACKUP_SEMANTICS, file);
    return Failed(opened) ? opened : DeleteByHandle(file);
}

// Removes accepted entries for RemoveDirectoryContent, and then their folders.
class Removal {
public:
    Removal(ITracer* tracer, std::u16string_view root) : tracer_(tracer), root_(root) {}

    void Remove(const FindHandle& entry, const string16_t& folder, const string16_t& path) {
        candidates_.insert(folder);
        result_t result = sOk;
        if (entry.IsFile()) {
            result = Delete(path);
            TUVA_TRACE(tracer_, 800) << "Remove file " << path << ", rc " << result;
        } else if (!entry.IsFolder()) {
            result = RemoveLink(path);
            TUVA_TRACE(tracer_, 800) << "Remove symlink " << path << ", rc " << result;
        }
        if (Succeeded(result)) return;
        TUVA_TRACE(tracer_, 300) << "Operation has failed with rc == " << result;
        Keep(folder);
    }

    // Keeps a folder and its parents.
    void Keep(string16_t folder) {
        while (folder.size() > root_.size() && kept_.insert(folder).second) folder = GetParentPath(folder);
    }

    void RemoveFolders() const {
        for (const string16_t& folder : candidates_) {
            // Some folders were already removed with their parents.
            if (folder == root_ || kept_.contains(folder) || IsExists(folder) != sOk) continue;
            const result_t result = RemoveAll(folder);
            TUVA_TRACE(tracer_, 800) << "Remove directory recursively: " << folder << ", rc " << result;
        }
    }

private:
    ITracer* const tracer_;
    const string16_t root_;
    std::set<string16_t> candidates_;  // folders with accepted entries
    std::set<string16_t> kept_;
};

}  // namespace

result_t DeleteByHandle(const windows::Handle& file) {
    constexpr winapi::BYTE kDelete = 1;
    winapi::IO_STATUS_BLOCK status{};
    return windows::ResultCodeFromNtStatus(winapi::NtSetInformationFile(
        file.get(), &status, &kDelete, sizeof(kDelete), winapi::FileDispositionInformation));
}

result_t RemoveLink(std::u16string_view path) {
    std::uint32_t attributes;
    if (const result_t result = GetFileAttributes(path, attributes); Failed(result)) return result;
    return attributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT ? Delete(path) : eInvalidType;
}

result_t RemoveAll(std::u16string_view path) {
    if (path.empty()) return eInvalidArgument;
    // Without recursion: users can nest folders deeper than the stack.
    std::vector<string16_t> folders{string16_t(path)};
    for (std::size_t i = 0; i < folders.size(); ++i) {
        const string16_t folder = folders[i];
        // Also check subfolders: a user could have replaced them with links since they were listed.
        std::uint32_t attributes = 0;
        if (Succeeded(GetFileAttributes(folder, attributes)) &&
            (attributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT))
            continue;
        FindHandle entry;
        result_t found = entry.FindFirst(folder);
        if (Failed(found) && i == 0) return found;
        for (; found == sOk; found = entry.FindNext()) {
            const string16_t name = entry.GetFileName();
            if (IsDots(name)) continue;
            string16_t below = JoinPath(folder, name);
            if (entry.IsFolder()) {
                folders.push_back(std::move(below));
            } else {
                std::ignore = Delete(below);
            }
        }
    }
    for (; folders.size() > 1; folders.pop_back()) std::ignore = Delete(folders.back());
    return Delete(path);
}

result_t RemoveWhateverIsAt(std::u16string_view path) {
    std::uint32_t attributes = 0;
    if (const result_t result = GetFileAttributes(path, attributes); Failed(result)) return result;
    return attributes & winapi::FILE_ATTRIBUTE_DIRECTORY ? RemoveAll(path) : Delete(path);
}

result_t RemoveDirectoryContent(ITracer* tracer, std::u16string_view sourceDir,
                                const std::function<bool(std::u16string_view)>& filter) {
    TUVA_TRACE(tracer, 700) << "Removing directory content from " << sourceDir;
    const auto remove = [&]() -> result_t {
        Removal removal(tracer, sourceDir);
        {
            RecursiveDirectoryIterator directoryEnumerator;
            result_t result = TUVA_TRY(tracer, directoryEnumerator.Open(sourceDir));
            for (; result == sOk; result = TUVA_TRY(tracer, directoryEnumerator.Next())) {
                const FindHandle& entry = *directoryEnumerator.Current();
                const string16_t folder = directoryEnumerator.CurrentDirectory(), name = entry.GetFileName();
                if (name == u"..") continue;
                const bool isSelf = name == u".";
                const string16_t path = isSelf ? folder : JoinPath(folder, name);
                if (filter(path)) {
                    removal.Remove(entry, folder, path);
                } else if (!isSelf) {
                    removal.Keep(folder);
                }
            }
            if (Failed(result)) return result;
        }
        removal.RemoveFolders();
        return sOk;
    };
    return Guarded(tracer, remove, "RemoveDirectoryContent has thrown unexpected exception");
}

}  // namespace tuva::filesystem
