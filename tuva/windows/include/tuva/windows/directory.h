// Lists folders, with or without their subfolders.
#pragma once

#include <tuple>
#include <utility>
#include <vector>

#include "tuva/string.h"
#include "winapi/files.h"

namespace tuva {

struct ITracer;

namespace filesystem {

// Lists the entries of one folder.
class FindHandle {
public:
    FindHandle() = default;
    FindHandle(FindHandle&& other) noexcept
        : search_(std::exchange(other.search_, winapi::INVALID_HANDLE_VALUE)), data_(other.data_) {}
    FindHandle& operator=(FindHandle&& other) noexcept {
        std::swap(search_, other.search_);
        std::swap(data_, other.data_);
        return *this;
    }
    ~FindHandle() { std::ignore = Close(); }

    // Moves to the folder's first entry, which is "." except in the root of a drive.
    result_t FindFirst(std::u16string_view folder);
    result_t FindNext();  // returns 1 at the end
    result_t Close() noexcept;

    string16_t GetFileName() const { return data_.cFileName; }
    const winapi::WIN32_FIND_DATAW& data() const { return data_; }
    bool IsFile() const;    // neither a folder nor a link
    bool IsFolder() const;  // not a link; true for "." and ".."

private:
    winapi::HANDLE search_ = winapi::INVALID_HANDLE_VALUE;
    winapi::WIN32_FIND_DATAW data_{};
};

// Walks a folder tree, depth first. Reports all entries of each folder that it enters, including "." and
// "..", but not the entered folder itself. Reports links instead of following them.
class RecursiveDirectoryIterator {
public:
    // Enters only `levels` levels of folders, and reports deeper folders as entries.
    result_t Open(std::u16string_view folder, std::uint32_t levels = 0xFFFFFFFF);
    result_t Next();  // returns 1 at the end

    const FindHandle* Current() const { return levels_.empty() ? nullptr : &levels_.back().search; }
    string16_t CurrentDirectory() const { return levels_.empty() ? string16_t() : levels_.back().folder; }

private:
    struct Level {
        FindHandle search;
        string16_t folder;
    };
    void Descend();

    std::vector<Level> levels_;  // from the outermost to the innermost
    std::uint32_t maximum_ = 0;
};

// Adds the paths of all files in the tree. Returns 1 if a folder in it can't be listed.
result_t CollectFiles(ITracer* tracer, std::u16string_view folder, std::vector<string16_t>& files);

void TraceDirectoryContent(ITracer* tracer, std::u16string_view folder, std::uint32_t levels = 0xFFFFFFFF);

}  // namespace filesystem
}  // namespace tuva
