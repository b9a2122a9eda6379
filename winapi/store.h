// What a machine with a folder of its own keeps between runs, and how the real disk is read and written.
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

// Everything here throws std::system_error when the disk refuses, and has changed nothing then.

// Nothing only when there is no such file.
std::optional<std::string> ReadWhole(const std::filesystem::path& file);
// By way of `fresh`, so that a kill leaves the old content or the new one. `prepare` runs before it counts.
void WriteWhole(const std::filesystem::path& file, std::string_view bytes, const std::filesystem::path& fresh,
                const std::function<void()>& prepare = {});

DWORD ErrorOf(int systemError);
// For the Windows functions: the error with which the disk refused, or 0.
DWORD DiskError(const std::function<void()>& action);

// Keys with values in one small file, which every change replaces. So it never holds an outdated value that
// damage could bring back; and as each entry has its checksum, damage costs only those that it hits.
class Store {
public:
    // Without a file it keeps nothing. Damage adds a line to `notices`.
    Store(std::filesystem::path file, std::vector<std::pair<std::string, NoticeKind>>& notices);
    ~Store();

    void Put(std::string_view key, std::string_view value);
    void PutEmpty(std::span<const std::string> keys);
    // The key, and all that begin with one of the prefixes.
    void Remove(std::string_view key, std::initializer_list<std::string> prefixes);
    // For a key that does no harm if it stays: it goes with the next change, so this can't fail.
    void Drop(std::string_view key);
    void ForEach(std::string_view prefix,
                 const std::function<void(std::string_view key, std::string_view value)>& visit) const;

private:
    using Entries = std::map<std::string, std::string, std::less<>>;

    bool Parse(std::string_view bytes);  // false: it is not whole
    void Change(const std::function<void(Entries&)>& change);
    void Write(const Entries& entries);

    const std::filesystem::path file_;
    mutable std::mutex mutex_;
    Entries entries_;
    bool dropped_ = false;  // the file holds more than the entries
};

}  // namespace winapi
