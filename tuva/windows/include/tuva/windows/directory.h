// Listing folders, alone and with everything below.
#pragma once

#include <tuple>
#include <utility>
#include <vector>

#include "tuva/string.h"
#include "winapi/files.h"

namespace tuva {

struct ITracer;

namespace filesystem {

// One search through a folder.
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

    // Goes to the folder's first entry, which is "." except in the root of a drive.
    result_t FindFirst(std::u16string_view folder);
    result_t FindNext();  // 1 at the end
    result_t Close() noexcept;

    // The current entry.
    string16_t GetFileName() const { return data_.cFileName; }
    const winapi::WIN32_FIND_DATAW& data() const { return data_; }
    bool IsFile() const;    // no folder and no link
    bool IsFolder() const;  // no link; "." and ".." are folders

private:
    winapi::HANDLE search_ = winapi::INVALID_HANDLE_VALUE;
    winapi::WIN32_FIND_DATAW data_{};
};

// Walks a tree, depth first. It comes to every entry of every folder that it enters, "." and ".." included;
// a folder that was entered is not reported itself. Links are reported and never followed.
class RecursiveDirectoryIterator {
public:
    // Folders below the last of `levels` are reported instead of being entered.
    result_t Open(std::u16string_view folder, std::uint32_t levels = 0xFFFFFFFF);
    result_t Next();  // 1 at the end

    const FindHandle* Current() const { return levels_.empty() ? nullptr : &levels_.back().search; }
    string16_t CurrentDirectory() const { return levels_.empty() ? string16_t() : levels_.back().folder; }

private:
    struct Level {
        FindHandle search;
        string16_t folder;
    };
    void Descend();

    std::vector<Level> levels_;  // the innermost is the last
    std::uint32_t maximum_ = 0;
};

// Adds the paths of all files in the tree. 1: without those of a folder that can't be listed.
result_t CollectFiles(ITracer* tracer, std::u16string_view folder, std::vector<string16_t>& files);

// Writes the path of every entry of the tree into the trace.
void TraceDirectoryContent(ITracer* tracer, std::u16string_view folder, std::uint32_t levels = 0xFFFFFFFF);

}  // namespace filesystem
}  // namespace tuva
