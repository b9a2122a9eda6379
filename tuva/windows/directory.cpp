#include "tuva/windows/directory.h"

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "winapi/base.h"

namespace tuva::filesystem {
namespace {

// Converts long and relative paths to \\?\ paths, which can exceed the usual length limit.
result_t MakeSearchable(std::u16string_view folder, string16_t& path) {
    constexpr std::size_t kLongest = 246;
    path = folder;
    if (folder.empty() || folder.starts_with(u"\\\\") || (IsAbsolute(folder) && folder.size() <= kLongest))
        return sOk;
    const result_t result = GetFullPath(folder, path);
    if (Succeeded(result) && !path.starts_with(u"\\\\")) path.insert(0, u"\\\\?\\");
    return result;
}

}  // namespace

result_t FindHandle::FindFirst(std::u16string_view folder) {
    string16_t pattern;
    const result_t searchable = MakeSearchable(folder, pattern);
    if (Failed(searchable)) return searchable;
    pattern += pattern.ends_with(u'\\') ? u"*" : u"\\*";
    const winapi::HANDLE search = winapi::FindFirstFileExW(pattern.c_str(), 0, &data_, 0, nullptr, 0);
    const result_t result = search == winapi::INVALID_HANDLE_VALUE ? windows::ResultCodeFromLastError() : sOk;
    std::ignore = Close();
    search_ = search;
    return result;
}

result_t FindHandle::FindNext() {
    if (winapi::FindNextFileW(search_, &data_)) return sOk;
    return winapi::GetLastError() == winapi::ERROR_NO_MORE_FILES ? sFalse
                                                                 : windows::ResultCodeFromLastError();
}

result_t FindHandle::Close() noexcept {
    const winapi::HANDLE search = std::exchange(search_, winapi::INVALID_HANDLE_VALUE);
    if (search == winapi::INVALID_HANDLE_VALUE || winapi::FindClose(search)) return sOk;
    return windows::ResultCodeFromLastError();
}

bool FindHandle::IsFile() const {
    return !(data_.dwFileAttributes &
             (winapi::FILE_ATTRIBUTE_DIRECTORY | winapi::FILE_ATTRIBUTE_REPARSE_POINT));
}

bool FindHandle::IsFolder() const {
    return (data_.dwFileAttributes & winapi::FILE_ATTRIBUTE_DIRECTORY) &&
           !(data_.dwFileAttributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT);
}

result_t RecursiveDirectoryIterator::Open(std::u16string_view folder, std::uint32_t levels) {
    levels_.clear();
    if (folder.empty()) return eInvalidPathName;  // a missing name must not mean the entire drive
    maximum_ = levels;
    Level root{{}, string16_t(folder)};
    const result_t result = root.search.FindFirst(folder);
    if (Failed(result)) return result;
    levels_.push_back(std::move(root));
    Descend();
    return sOk;
}

result_t RecursiveDirectoryIterator::Next() {
    while (!levels_.empty()) {
        const result_t result = levels_.back().search.FindNext();
        if (Failed(result)) return result;
        if (result == sOk) {
            Descend();
            return sOk;
        }
        levels_.pop_back();
    }
    return sFalse;
}

// Enters the current entry if it is a folder that can be listed.
void RecursiveDirectoryIterator::Descend() {
    while (levels_.size() < maximum_) {
        const Level& parent = levels_.back();
        const string16_t name = parent.search.GetFileName();
        if (!parent.search.IsFolder() || IsDots(name)) return;
        Level level{{}, parent.folder};
        PathAppend(level.folder, name);
        if (Failed(level.search.FindFirst(level.folder))) return;
        levels_.push_back(std::move(level));
    }
}

result_t CollectFiles(ITracer* tracer, std::u16string_view folder, std::vector<string16_t>& files) {
    return Guarded(tracer, [&] {
        RecursiveDirectoryIterator entry;
        result_t result = entry.Open(folder), complete = sOk;
        for (; result == sOk; result = entry.Next()) {
            if (entry.Current()->IsFolder() && !IsDots(entry.Current()->GetFileName())) complete = sFalse;
            if (!entry.Current()->IsFile()) continue;
            string16_t path = entry.CurrentDirectory();
            PathAppend(path, entry.Current()->GetFileName());
            NormalizePath(path);
            files.push_back(std::move(path));
        }
        return result == sFalse ? complete : result;
    });
}

void TraceDirectoryContent(ITracer* tracer, std::u16string_view folder, std::uint32_t levels) {
    if (!tracer) return;
    TUVA_TRACE(tracer, 700) << "Directory " << folder << " content is";
    RecursiveDirectoryIterator entry;
    std::size_t count = 0;
    result_t result = entry.Open(folder, levels);
    for (; result == sOk; result = entry.Next(), ++count) {
        TUVA_TRACE(tracer, 700) << entry.CurrentDirectory() << "\\" << entry.Current()->GetFileName();
    }
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << "Enumeration failed, res = " << trace::hex << Code(result);
    } else {
        TUVA_TRACE(tracer, 700) << "Total " << count << " items in " << folder;
    }
}

}  // namespace tuva::filesystem
