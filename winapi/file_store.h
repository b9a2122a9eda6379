// The machine's disk: Linux files, plus the metadata that Linux doesn't store.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "access.h"
#include "store.h"
#include "winapi/files.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace winapi {

// A file's metadata that Linux doesn't store.
struct FileExtra {
    DWORD attributes = 0;
    std::uint64_t created = 0;
    std::optional<Descriptor> security;
};

struct FileFacts {
    std::string id;  // device, inode and birth time
    DWORD attributes = 0;
    std::uint64_t created = 0, accessed = 0, written = 0, size = 0, index = 0;
    DWORD links = 1;

    bool isFolder() const { return attributes & FILE_ATTRIBUTE_DIRECTORY; }
    bool isLink() const { return attributes & FILE_ATTRIBUTE_REPARSE_POINT; }
};

// State shared by all handles of a file. The last one carries out a pending deletion.
struct OpenFile {
    std::string id;
    std::filesystem::path native;
    bool deletePending = false;
    struct Use {
        DWORD access, share;
    };
    std::vector<const Use*> uses;
};

struct LocatedFile {
    std::filesystem::path native;  // existing names are spelled as on the disk
    DWORD error = 0;               // 0 if the file exists, else 2, 3 or 123
    std::u16string name;           // last part of the path, as requested
    bool isRoot = false;           // root of a drive
};

struct DelayedMove {
    std::u16string from, to;  // empty `to`: delete
    bool replace;
};

// Callers hold `mutex`, except for `Full` and `Touch`. Returned errors are Windows codes, but `SetExtra` and
// `Write` throw std::system_error.
struct FileStore {
    using Path = std::filesystem::path;

    FileStore(const Path& folder, Store& disk, Clock& clock);

    // Returns the absolute path with backslashes. Resolves "." and "..", except in paths that begin with two
    // backslashes.
    std::u16string Full(std::u16string_view path) const;
    LocatedFile Locate(std::u16string_view path) const;
    // Needed because a folder may change too fast for its timestamp to show it.
    void ForgetNames() { names_ = {}; }

    std::optional<FileFacts> Facts(const Path& native, bool followLink = false);
    std::optional<FileFacts> FactsOf(int fd) { return Facts("/proc/self/fd/" + std::to_string(fd), true); }
    FileExtra ExtraOf(const std::string& id) const;
    void SetExtra(const std::string& id, FileExtra extra);

    std::optional<Descriptor> SecurityOf(const Path& native);
    bool MayAccess(const Path& native, DWORD access);

    // Sets times and metadata of a new file or folder. If that fails, removes it again.
    [[nodiscard]] DWORD Created(const Path& native, DWORD attributes, std::optional<Descriptor> security);
    // Replaces the file with a new one that keeps the old metadata.
    void Write(const Path& native, std::string_view bytes);
    void Touch(const Path& native) const;
    void Touch(int fd) const;
    DWORD Remove(const Path& native);
    DWORD Move(std::u16string_view from, std::u16string_view to, bool replace);
    DWORD Copy(std::u16string_view from, std::u16string_view to, bool failIfExists);
    // Schedules a move for the next reboot, which may be in a later run.
    DWORD Delay(DelayedMove move);
    void RunDelayed();

    std::shared_ptr<OpenFile> FindOpen(const std::string& id) const;
    std::shared_ptr<OpenFile> ShareOpen(const std::string& id, const Path& native);
    void EndUse(OpenFile& file, const OpenFile::Use& use);
    // Whether all open handles allow deleting or moving the file.
    bool SharesDelete(const std::string& id) const;

    const Path root;
    std::recursive_mutex mutex;
    std::vector<DelayedMove> delayed;                                   // stored as "move:NUMBER"
    std::map<char16_t, std::pair<std::uint64_t, std::uint64_t>> space;  // total and free bytes by drive

private:
    // Names in the last searched folder. Without them, each new file would cost a full listing.
    class Names {
    public:
        std::optional<std::string> Find(const Path& folder, std::u16string_view name);
        void Add(const Path& native);

    private:
        void Insert(const Path& native);

        Path folder_;
        std::filesystem::file_time_type changed_;
        std::unordered_map<std::u16string, std::string> spelled_;
    };

    // Returns the name as spelled on the disk. Prefers exact matches, then ignores case.
    std::optional<std::string> OnDisk(const Path& folder, std::u16string_view name) const;
    void Forget(const std::string& id);
    void KeepSecurity(const Path& source, const Path& target, const FileFacts& facts);

    Store& disk_;
    Clock& clock_;
    mutable Names names_;
    std::map<std::string, FileExtra> extras_;  // by id; stored as "file:ID"
    std::map<std::string, std::weak_ptr<OpenFile>> open_;
};

std::u16string_view WithoutTrailingSlash(std::u16string_view path);

}  // namespace winapi
