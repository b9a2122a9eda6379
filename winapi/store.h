// The machine's state between runs, and access to the real disk.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/machine/notices.h"
#include "winapi/types.h"

namespace winapi {

// Unless noted, functions throw std::system_error on disk errors, and change nothing then.

// Returns `std::nullopt` only if there is no such file.
std::optional<std::string> ReadWhole(const std::filesystem::path& file);
// Writes to `fresh` and renames it, so that a kill leaves the old or the new content. `prepare` runs before
// the renaming.
void WriteWhole(const std::filesystem::path& file, std::string_view bytes, const std::filesystem::path& fresh,
                const std::function<void()>& prepare = {});

DWORD ErrorOf(int systemError);
// Runs `action`, and returns the Windows code of its disk error, or 0.
DWORD DiskError(const std::function<void()>& action);

// Keys with values in one small file, which every change replaces, so that damage can't bring back outdated
// values. Each entry has a checksum, so damage affects only the entries that it hits.
class Store {
public:
    // If `file` is empty, stores nothing. Damage adds a line to `notices`.
    Store(std::filesystem::path file, std::vector<std::pair<std::string, NoticeKind>>& notices);
    ~Store();

    void Put(std::string_view key, std::string_view value);
    void PutEmpty(std::span<const std::string> keys);
    // Removes the key, and all keys that begin with one of the prefixes.
    void Remove(std::string_view key, std::initializer_list<std::string> prefixes);
    // Removes a key that does no harm if it stays. The file changes only with the next write, so this can't
    // fail.
    void Drop(std::string_view key);
    void ForEach(std::string_view prefix,
                 const std::function<void(std::string_view key, std::string_view value)>& visit) const;

private:
    using Entries = std::map<std::string, std::string, std::less<>>;

    bool Parse(std::string_view bytes);  // false if damaged
    void Change(const std::function<void(Entries&)>& change);
    void Write(const Entries& entries);

    const std::filesystem::path file_;
    mutable std::mutex mutex_;
    Entries entries_;
    bool dropped_ = false;  // the file still contains dropped entries
};

}  // namespace winapi
