#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/machine/security.h"
#include "winapi/types.h"

namespace winapi {

struct FileStore;

// Drives are folders under the machine's root: C:\a\b is <root>/C/a/b.
class Files {
public:
    explicit Files(std::shared_ptr<FileStore> store);

    // Returns the Linux path of a file or folder, for libraries that access files directly. Existing names
    // are spelled as on the disk.
    std::filesystem::path NativePath(std::u16string_view path) const;

    // These functions throw std::system_error on disk errors. Writes are atomic, and open handles keep the
    // old content.
    void MakeFolder(std::u16string_view path);  // including all parents
    void Write(std::u16string_view path, std::string_view bytes);
    std::string Read(std::u16string_view path) const;  // empty if there is no such file
    bool Exists(std::u16string_view path) const;

    void SetAttributes(std::u16string_view path, DWORD attributes);
    void SetCreationTime(std::u16string_view path, std::uint64_t time);
    void SetSecurity(std::u16string_view path, const SecurityInfo& security);
    SecurityInfo SecurityOf(std::u16string_view path) const;
    void SetDiskSpace(char16_t drive, std::uint64_t total, std::uint64_t free);

    // Returns the moves of the next reboot as {from, to}; `to` is empty for deletions.
    std::vector<std::pair<std::u16string, std::u16string>> DelayedMoves() const;

    FileStore& store() { return *store_; }

private:
    std::shared_ptr<FileStore> store_;
};

}  // namespace winapi
