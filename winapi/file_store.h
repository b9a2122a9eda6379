// The machine's disk: its files as files of Linux, and what Linux does not keep of them.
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

// What Linux does not keep of a file.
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

// How a file is open at the moment; gone with its last handle, which carries out a pending delete.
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
    std::filesystem::path native;  // with the names as on the disk, as far as they exist
    DWORD error = 0;               // 0, or why there is no such file: 2, 3, 123, 267
    std::u16string name;           // the last part as it was given
    bool isRoot = false;           // of a drive
};

struct DelayedMove {
    std::u16string from, to;  // no target: delete
    bool replace;
};

// Who calls it holds its mutex. Errors are those of Windows.
struct FileStore {
    using Path = std::filesystem::path;

    FileStore(const Path& folder, Store& disk, Clock& clock);

    // Absolute, with backslashes; "." and ".." resolved except after \\?\.
    std::u16string Full(std::u16string_view path) const;
    LocatedFile Locate(std::u16string_view path) const;
    // Whoever knows a folder's native path may change it too fast for its time to tell.
    void ForgetNames() { names_ = {}; }

    std::optional<FileFacts> Facts(const Path& native, bool followLink = false);
    std::optional<FileFacts> FactsOf(int fd) { return Facts("/proc/self/fd/" + std::to_string(fd), true); }
    FileExtra ExtraOf(const std::string& id) const;
    void SetExtra(const std::string& id, FileExtra extra);

    std::optional<Descriptor> SecurityOf(const Path& native);
    bool MayAccess(const Path& native, DWORD access);

    // A new file or folder begins at the machine's time. When that can't be noted, it goes again.
    [[nodiscard]] DWORD Created(const Path& native, DWORD attributes, std::optional<Descriptor> security);
    // To the disk it is another file afterwards, which gets the extras of the old one.
    void Write(const Path& native, std::string_view bytes);
    void Touch(const Path& native) const;
    void Touch(int fd) const;
    DWORD Remove(const Path& native);
    DWORD Move(std::u16string_view from, std::u16string_view to, bool replace);
    DWORD Copy(std::u16string_view from, std::u16string_view to, bool failIfExists);
    // For the next reboot, which may come in a later run.
    DWORD Delay(DelayedMove move);
    void RunDelayed();

    std::shared_ptr<OpenFile> FindOpen(const std::string& id) const;
    std::shared_ptr<OpenFile> ShareOpen(const std::string& id, const Path& native);
    void EndUse(OpenFile& file, const OpenFile::Use& use);
    // Whether the file may go or move although somebody has it open.
    bool SharesDelete(const std::string& id) const;

    const Path root;
    std::recursive_mutex mutex;
    std::vector<DelayedMove> delayed;                                   // stored as "move:NUMBER"
    std::map<char16_t, std::pair<std::uint64_t, std::uint64_t>> space;  // by drive: total, free

private:
    // Of the folder that was searched last. Without them, each new file would cost a look at all others.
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

    // The name as the disk spells it: an exact match first, then without regard to case.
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
