// Creates report files on the current machine, and reads archives.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <minizip/unzip.h>
#include <sys/stat.h>

#include "tuva/datetime.h"
#include "tuva/string.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::error_reports {

// The 64-bit type matters to callers: 4 * 600 * kMiB is 2,516,582,400, which a signed 32-bit
// integer can't hold.
inline constexpr std::uint64_t kMiB = 1 << 20;

// The machine is looked up at each call, so a reference to its files shouldn't be kept beyond the
// machine's life.
inline winapi::Files& Disk() {
    return winapi::Machine::Current().files();
}

// Creates a sparse file with this age.
inline void PutFile(std::u16string_view path, std::uint64_t size = 2048, std::chrono::seconds age = {}) {
    Disk().Write(path, "");
    std::filesystem::resize_file(Disk().NativePath(path), size);
    // A negative age gives a time in the future, which lets a test prepare a file that is new
    // after the clock has advanced.
    const std::int64_t time = tuva::DateTime::Now().ToEpochSeconds() - age.count();
    const timespec times[2] = {{time, 0}, {time, 0}};
    utimensat(AT_FDCWD, Disk().NativePath(path).c_str(), times, 0);
    // utimensat sets the times of access and modification, but not of creation, so that one is set
    // through the machine.
    Disk().SetCreationTime(path, tuva::DateTime::FromEpochSeconds(time).ticks());
}

// The standard function takes the target first, so the arguments are swapped here.
inline void PutLink(std::u16string_view link, std::u16string_view target) {
    std::filesystem::create_symlink(Disk().NativePath(target), Disk().NativePath(link));
}

inline void PutSecondName(std::u16string_view name, std::u16string_view target) {
    std::filesystem::create_hard_link(Disk().NativePath(target), Disk().NativePath(name));
}

inline void SetProductValue(std::u16string_view name, std::u16string_view value) {
    winapi::Machine::Current().registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment", name,
                                                  value);
}

using Entries = std::vector<std::pair<std::string, std::string>>;  // name and content

// Returns the entries in the order of the archive. If last is given, it receives the data of the
// final entry, and stays as it was for an archive without entries.
inline Entries Unpack(std::u16string_view path, unz_file_info64* last = nullptr) {
    Entries entries;
    const unzFile archive = unzOpen64(Disk().NativePath(path).c_str());
    for (int next = unzGoToFirstFile(archive); next == UNZ_OK; next = unzGoToNextFile(archive)) {
        char name[512];
        unz_file_info64 info;
        unzGetCurrentFileInfo64(archive, &info, name, sizeof(name), nullptr, 0, nullptr, 0);
        std::string content(info.uncompressed_size, '\0');
        unzOpenCurrentFile(archive);
        unzReadCurrentFile(archive, content.data(), static_cast<unsigned>(content.size()));
        // After a complete read, minizip compares the checksum when the entry is closed, so this
        // also detects damaged content.
        EXPECT_EQ(unzCloseCurrentFile(archive), UNZ_OK) << name;
        entries.emplace_back(name, content);
        if (last) *last = info;
    }
    unzClose(archive);
    return entries;
}

}  // namespace bl::error_reports
