/*
 * Keeps string keys and values in memory and mirrors them in one checksummed file, with the plain
 * disk access and error translation for that. Loading reads the file whole and saves the valid
 * records. A change is made on a copy, written out and then taken over, so a failed write leaves
 * memory as it was. Drop instead changes memory first and leaves the file to a later write or the
 * destructor. Disk failures travel as std::system_error, which DiskError turns into Windows codes.
 */
#include "store.h"

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <cstring>
#include <system_error>

#include "winapi/base.h"

namespace fs = std::filesystem;

namespace winapi {
namespace {

constexpr DWORD kDiskFull = 112;

class NativeFile {
public:
    // If open fails, the number is negative and errno tells why, so callers check it before use.
    // O_CLOEXEC keeps the file from programs that the process starts.
    NativeFile(const fs::path& file, int flags) : number(open(file.c_str(), flags | O_CLOEXEC, 0600)) {}
    ~NativeFile() {
        if (number >= 0) close(number);
    }
    const int number;
};

[[noreturn]] void Refuse(const fs::path& file, const char* how) {
    // Saved first, since building the message can change errno.
    const int error = errno;
    throw std::system_error(error, std::generic_category(), file.string() + " can't be " + how);
}

// A record contains the sizes of key and value, both texts, and their checksum. An empty key ends the file.
constexpr std::size_t kNumber = sizeof(std::uint32_t);

std::uint32_t Checksum(std::string_view bytes) {
    return static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

void AppendNumber(std::string& out, std::size_t value) {
    const auto number = static_cast<std::uint32_t>(value);
    out.append(reinterpret_cast<const char*>(&number), kNumber);
}

std::size_t NumberAt(std::string_view bytes, std::size_t at) {
    std::uint32_t number;
    std::memcpy(&number, bytes.data() + at, kNumber);
    return number;
}

// The checksum covers the sizes too, and only this record, even if `out` already holds others.
// With key "a" and value "bc" it stands at offset 4 + 4 + 1 + 2 = 11, and the record takes 15
// bytes.
void AppendRecord(std::string& out, std::string_view key, std::string_view value) {
    const std::size_t begin = out.size();
    AppendNumber(out, key.size());
    AppendNumber(out, value.size());
    out.append(key).append(value);
    AppendNumber(out, Checksum(std::string_view(out).substr(begin)));
}

// Removes the first record from `bytes`, or returns false if it isn't valid.
bool TakeRecord(std::string_view& bytes, std::string_view& key, std::string_view& value) {
    if (bytes.size() < 3 * kNumber) return false;
    const std::size_t keySize = NumberAt(bytes, 0), valueSize = NumberAt(bytes, kNumber);
    const std::size_t end = 2 * kNumber + keySize + valueSize;
    // The sizes may be damaged, so the end is compared with the real length before the checksum is
    // read there.
    if (end + kNumber > bytes.size() || NumberAt(bytes, end) != Checksum(bytes.substr(0, end))) return false;
    key = bytes.substr(2 * kNumber, keySize);
    value = bytes.substr(2 * kNumber + keySize, valueSize);
    bytes.remove_prefix(end + kNumber);
    return true;
}

}  // namespace

std::optional<std::string> ReadWhole(const fs::path& file) {
    const NativeFile in(file, O_RDONLY);
    if (in.number < 0 && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
    if (in.number < 0) Refuse(file, "read");
    std::string bytes;
    for (char block[16384];;) {
        const ssize_t got = read(in.number, block, sizeof(block));
        if (got < 0) Refuse(file, "read");
        if (got == 0) return bytes;
        bytes.append(block, got);
    }
}

void WriteWhole(const fs::path& file, std::string_view bytes, const fs::path& fresh,
                const std::function<void()>& prepare) {
    try {
        const NativeFile out(fresh, O_CREAT | O_TRUNC | O_WRONLY);
        if (out.number < 0) Refuse(file, "written");
        // write can take fewer bytes than offered, so the rest is offered again.
        for (ssize_t put; !bytes.empty(); bytes.remove_prefix(put))
            if ((put = write(out.number, bytes.data(), bytes.size())) < 0) Refuse(file, "written");
        if (prepare) prepare();
        if (rename(fresh.c_str(), file.c_str()) != 0) Refuse(file, "written");
    } catch (...) {
        // Reached for failures of `prepare` as well; `out` is already closed here. The target is
        // untouched, as the renaming is the last step that can fail.
        unlink(fresh.c_str());
        throw;
    }
}

DWORD ErrorOf(int systemError) {
    switch (systemError) {
        case ENOENT:
            return ERROR_FILE_NOT_FOUND;
        case ENOTDIR:
            return ERROR_PATH_NOT_FOUND;
        case EEXIST:
            return ERROR_FILE_EXISTS;
        case ENOTEMPTY:
            return ERROR_DIR_NOT_EMPTY;
        case ENAMETOOLONG:
        case EINVAL:
            return ERROR_INVALID_NAME;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return kDiskFull;
        default:
            return ERROR_ACCESS_DENIED;
    }
}

// Other exceptions pass through. ErrorOf never returns 0, so 0 means success.
DWORD DiskError(const std::function<void()>& action) {
    try {
        action();
        return 0;
    } catch (const std::system_error& error) {
        return ErrorOf(error.code().value());
    }
}

Store::Store(fs::path file, std::vector<std::pair<std::string, NoticeKind>>& notices)
    : file_(std::move(file)) {
    const auto bytes = file_.empty() ? std::nullopt : ReadWhole(file_);
    if (!bytes || Parse(*bytes)) return;
    std::string aside = file_.string() + ".damaged";
    for (int number = 2; fs::exists(aside); ++number)
        aside = file_.string() + ".damaged" + std::to_string(number);
    // The damaged bytes are set aside before Write replaces the file with the entries that Parse
    // could save.
    WriteWhole(aside, *bytes, file_.string() + ".new");
    Write(entries_);
    notices.emplace_back(
        "The machine's registry was damaged, and parts of it are lost; the file is kept as " + aside + ".",
        NoticeKind::Complaint);
}

Store::~Store() {
    // A destructor must not throw, so a failing write is ignored; the dropped entries then just
    // stay in the file.
    if (dropped_) DiskError([&] { Write(entries_); });
}

bool Store::Parse(std::string_view bytes) {
    bool sound = true, ended = false;
    for (std::string_view key, value; !bytes.empty();) {
        if (!TakeRecord(bytes, key, value)) {
            sound = false;
            // The search goes on one byte further, until a checksum matches again at the start of
            // an intact record.
            bytes.remove_prefix(1);
            continue;
        }
        ended = key.empty();
        if (!ended) entries_.emplace(key, value);
    }
    // Without the empty last key the file was cut off, even if each record in it is valid. An
    // empty file counts as damaged too.
    return sound && ended;
}

void Store::Write(const Entries& entries) {
    std::string bytes;
    for (const auto& [key, value] : entries) AppendRecord(bytes, key, value);
    AppendRecord(bytes, {}, {});
    WriteWhole(file_, bytes, file_.string() + ".new");
    dropped_ = false;
}

// `change` runs under the lock, so it must not call the store again.
void Store::Change(const std::function<void(Entries&)>& change) {
    if (file_.empty()) return;
    std::scoped_lock lock(mutex_);
    Entries changed = entries_;
    change(changed);
    if (changed == entries_) return;
    Write(changed);
    entries_ = std::move(changed);
}

void Store::Put(std::string_view key, std::string_view value) {
    Change([&](Entries& entries) { entries[std::string(key)] = value; });
}

void Store::PutEmpty(std::span<const std::string> keys) {
    Change([&](Entries& entries) {
        for (const std::string& key : keys) entries[key].clear();
    });
}

void Store::Remove(std::string_view key, std::initializer_list<std::string> prefixes) {
    Change([&](Entries& entries) {
        entries.erase(std::string(key));
        for (const std::string& prefix : prefixes)
            std::erase_if(entries, [&](const auto& entry) { return entry.first.starts_with(prefix); });
    });
}

void Store::Drop(std::string_view key) {
    std::scoped_lock lock(mutex_);
    dropped_ |= entries_.erase(std::string(key)) > 0;
}

// `visit` runs under the lock and must not call the store. The map is sorted, so the matching keys
// stand together, beginning at lower_bound.
void Store::ForEach(std::string_view prefix,
                    const std::function<void(std::string_view, std::string_view)>& visit) const {
    std::scoped_lock lock(mutex_);
    for (auto entry = entries_.lower_bound(prefix);
         entry != entries_.end() && entry->first.starts_with(prefix); ++entry)
        visit(entry->first, entry->second);
}

}  // namespace winapi
