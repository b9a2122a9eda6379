#include "winapi/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <unordered_map>
#include <utility>

#include "kernel.h"
#include "winapi/open_files.h"

namespace fs = std::filesystem;

namespace winapi {
namespace {

constexpr std::uint64_t kUnixEpoch = 116444736000000000;
constexpr DWORD kStored =
    FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_TEMPORARY;

std::uint64_t ToTicks(const statx_timestamp& time) {
    return kUnixEpoch + time.tv_sec * 10'000'000ull + time.tv_nsec / 100;
}
timespec ToTimespec(std::uint64_t ticks) {
    const auto since = static_cast<std::int64_t>(ticks - kUnixEpoch);
    return {since / 10'000'000, since % 10'000'000 * 100};
}

void MakeFolders(const fs::path& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) throw std::system_error(error, folder.string() + " can't be made");
}

// What Linux does not keep of a file.
struct Extra {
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

// How a file is open at the moment; gone with its last handle.
struct OpenFile {
    std::string id;
    fs::path native;
    bool deletePending = false;
    struct Use {
        DWORD access, share;
    };
    std::vector<const Use*> uses;
};

struct FileHandle final : Object {
    ~FileHandle() override;
    std::string Describe() const override { return "File " + ToUtf8(path); }

    std::u16string path;
    int fd = -1;
    bool folder = false;
    bool deleteOnClose = false;
    std::shared_ptr<OpenFile> file;
    OpenFile::Use use{};
};

struct Search final : Object {
    std::string Describe() const override { return "Search " + ToUtf8(pattern); }
    std::u16string pattern;
    std::vector<WIN32_FIND_DATAW> found;
    std::size_t next = 0;
};

struct Located {
    fs::path native;      // with the names as on the disk, as far as they exist
    DWORD error = 0;      // 0, or why there is no such file: 2, 3, 123, 267
    std::u16string name;  // the last part as it was given
    bool isRoot = false;  // of a drive
};

bool IsNameValid(std::u16string_view name) {
    return std::all_of(name.begin(), name.end(), [](char16_t c) {
        return c >= 0x20 && std::u16string_view(u"<>:\"|?*").find(c) == std::u16string_view::npos;
    });
}

// Case-insensitive match with * and ?. "*.*" means all names, with a dot or without.
bool Matches(std::u16string_view name, std::u16string_view pattern) {
    if (pattern == u"*.*") return true;
    std::size_t n = 0, p = 0, star = std::u16string_view::npos, resume = 0;
    while (n < name.size()) {
        if (p < pattern.size() &&
            (pattern[p] == u'?' || (pattern[p] != u'*' && FoldCase(pattern[p]) == FoldCase(name[n])))) {
            ++n, ++p;
        } else if (p < pattern.size() && pattern[p] == u'*') {
            star = p++;
            resume = n;
        } else if (star != std::u16string_view::npos) {
            p = star + 1;
            n = ++resume;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == u'*') ++p;
    return p == pattern.size();
}

struct DelayedMove {
    std::u16string from, to;  // no target: delete
    bool replace;
};

}  // namespace

// Extras are stored as "file:ID" with attributes, creation time and security.
struct FileStore {
    FileStore(fs::path folder, Store& disk, Clock& clock)
        : root(fs::canonical(folder)), disk_(disk), clock_(clock) {
        for (const auto part : {"C/Windows/System32/drivers", "C/Windows/Temp", "C/Program Files",
                                "C/ProgramData", "C/Program Files (x86)", "C/Users"})
            MakeFolders(root / part);
        disk_.ForEach("file:", [&](std::string_view key, std::string_view data) {
            extras_[std::string(key.substr(5))] = Decode(data);
        });
    }

    // Absolute, with backslashes; "." and ".." resolved except after \\?\.
    std::u16string Full(std::u16string_view path) const {
        constexpr std::u16string_view kLong = u"\\\\?\\";
        if (path.starts_with(kLong)) return std::u16string(path);
        std::u16string text(path);
        std::replace(text.begin(), text.end(), u'/', u'\\');
        if (text.starts_with(u"\\\\")) return text;
        if (text.size() < 2 || text[1] != u':') {
            const auto& process = CurrentThread().process;
            std::scoped_lock lock(process->mutex);
            const std::u16string& folder = process->folder;
            text = text.starts_with(u"\\") ? folder.substr(0, 2) + text : folder + u"\\" + text;
        }
        std::vector<std::u16string_view> parts;
        const std::u16string_view whole(text);
        for (std::size_t at = 2; at < whole.size();) {
            const std::size_t end = std::min(whole.find(u'\\', at), whole.size());
            const auto part = whole.substr(at, end - at);
            if (part == u"..") {
                if (!parts.empty()) parts.pop_back();
            } else if (!part.empty() && part != u".") {
                parts.push_back(part);
            }
            at = end + 1;
        }
        std::u16string full = text.substr(0, 2);
        for (const auto part : parts) full.append(u"\\").append(part);
        if (parts.empty() || (whole.ends_with(u"\\") && !parts.empty())) full += u'\\';
        return full;
    }

    Located Locate(std::u16string_view path) const {
        std::u16string full = Full(path);
        std::u16string_view rest(full);
        if (rest.starts_with(u"\\\\?\\")) rest.remove_prefix(4);
        if (rest.size() < 2 || rest[1] != u':') return {.error = rest.empty() ? 3u : 123u};
        Located result{.native = root / ToUtf8(FoldCase(rest.substr(0, 1)))};
        rest.remove_prefix(2);
        result.isRoot = true;
        bool missing = !fs::exists(result.native);
        if (missing) result.error = ERROR_PATH_NOT_FOUND;
        while (!rest.empty()) {
            const std::size_t end = std::min(rest.find(u'\\'), rest.size());
            const auto part = rest.substr(0, end);
            rest.remove_prefix(std::min(end + 1, rest.size()));
            if (part.empty()) continue;
            if (!IsNameValid(part)) return {.error = ERROR_INVALID_NAME};
            if (result.error) {
                result.error = ERROR_PATH_NOT_FOUND;
            } else if (!fs::is_directory(result.native)) {
                result.error = ERROR_PATH_NOT_FOUND;
            }
            result.isRoot = false;
            result.name = part;
            const auto spelled = result.error ? std::nullopt : OnDisk(result.native, part);
            if (!spelled && !result.error) result.error = ERROR_FILE_NOT_FOUND;
            result.native /= spelled.value_or(ToUtf8(part));
        }
        return result;
    }

    // Whoever knows a folder's native path may change it too fast for its time to tell.
    void ForgetNames() { names_ = {}; }

    std::optional<FileFacts> Facts(const fs::path& native, bool followLink = false) {
        struct statx info;
        const int flags = followLink ? 0 : AT_SYMLINK_NOFOLLOW;
        if (statx(AT_FDCWD, native.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &info) != 0)
            return std::nullopt;
        FileFacts facts;
        facts.id = Id(info);
        const auto extra = extras_.find(facts.id);
        const DWORD stored = extra == extras_.end() ? 0 : extra->second.attributes;
        if (S_ISLNK(info.stx_mode)) {
            std::error_code ignored;
            const bool junction = fs::is_directory(native, ignored);
            facts.attributes =
                FILE_ATTRIBUTE_REPARSE_POINT | (junction ? FILE_ATTRIBUTE_DIRECTORY : 0) | stored;
        } else if (S_ISDIR(info.stx_mode)) {
            facts.attributes = FILE_ATTRIBUTE_DIRECTORY | stored;
        } else {
            facts.attributes = FILE_ATTRIBUTE_ARCHIVE | stored;
            facts.size = info.stx_size;
            facts.links = info.stx_nlink;
        }
        facts.written = ToTicks(info.stx_mtime);
        facts.accessed = std::max(ToTicks(info.stx_atime), facts.written);
        facts.created =
            extra != extras_.end() && extra->second.created ? extra->second.created : facts.written;
        facts.index = info.stx_ino;
        return facts;
    }

    std::optional<FileFacts> FactsOf(int fd) { return Facts("/proc/self/fd/" + std::to_string(fd), true); }

    Extra ExtraOf(const std::string& id) const {
        const auto extra = extras_.find(id);
        return extra == extras_.end() ? Extra{} : extra->second;
    }
    void SetExtra(const std::string& id, Extra extra) {
        disk_.Put("file:" + id, Encode(extra));
        extras_[id] = std::move(extra);
    }

    // Own descriptor, or what comes down from the nearest folder that has one.
    std::optional<Descriptor> SecurityOf(const fs::path& native) {
        const auto facts = Facts(native);
        const auto own = facts ? extras_.find(facts->id) : extras_.end();
        if (own != extras_.end() && own->second.security && own->second.security->dacl)
            return own->second.security;
        for (fs::path above = native.parent_path(); above != root && above.has_relative_path();
             above = above.parent_path()) {
            const auto folder = Facts(above);
            const auto extra = folder ? extras_.find(folder->id) : extras_.end();
            if (extra == extras_.end() || !extra->second.security || !extra->second.security->dacl) continue;
            Descriptor inherited = Inherited(*extra->second.security, facts && facts->isFolder());
            if (own != extras_.end() && own->second.security) inherited.owner = own->second.security->owner;
            return inherited;
        }
        return own != extras_.end() ? own->second.security : std::nullopt;
    }

    bool MayAccess(const fs::path& native, DWORD access) {
        const auto security = SecurityOf(native);
        return AccessCheck(CurrentThread().EffectiveToken(), security ? &*security : nullptr, access,
                           kFileRights);
    }

    // A new file or folder begins at the machine's time. When that can't be noted, it goes again.
    [[nodiscard]] DWORD Created(const fs::path& native, DWORD attributes,
                                std::optional<Descriptor> security) {
        Touch(native);
        const auto facts = Facts(native);
        if (!facts) return ERROR_FILE_NOT_FOUND;
        names_.Add(native);
        const DWORD error = DiskError([&] {
            SetExtra(facts->id, {attributes & kStored, clock_.Now(), std::move(security)});
        });
        if (error) Remove(native);
        return error;
    }

    // To the disk it is another file afterwards, which gets the extras of the old one.
    void Write(const fs::path& native, std::string_view bytes) {
        ForgetNames();
        const fs::path fresh = root / "file.new";  // on no drive, where a kill would leave it to be found
        const auto old = Facts(native);
        WriteWhole(native, bytes, fresh, [&] {
            Touch(fresh);
            SetExtra(Facts(fresh).value().id, old ? ExtraOf(old->id) : Extra{.created = clock_.Now()});
        });
        if (old && old->links <= 1) Forget(old->id);
    }

    void Touch(const fs::path& native) const {
        const timespec now = ToTimespec(clock_.Now());
        const timespec times[2] = {now, now};
        utimensat(AT_FDCWD, native.c_str(), times, AT_SYMLINK_NOFOLLOW);
    }

    std::shared_ptr<OpenFile> FindOpen(const std::string& id) const {
        const auto open = open_.find(id);
        return open == open_.end() ? nullptr : open->second.lock();
    }

    std::shared_ptr<OpenFile> ShareOpen(const std::string& id, const fs::path& native) {
        if (auto open = FindOpen(id)) return open;
        auto open = std::make_shared<OpenFile>();
        open->id = id;
        open->native = native;
        open_[id] = open;
        return open;
    }

    void EndUse(OpenFile& file, const OpenFile::Use& use) {
        std::erase(file.uses, &use);
        if (!file.uses.empty()) return;
        if (file.deletePending) Remove(file.native);
        open_.erase(file.id);
    }

    // Whether the file may go or move although somebody has it open.
    bool SharesDelete(const std::string& id) const {
        const auto open = FindOpen(id);
        return !open || std::all_of(open->uses.begin(), open->uses.end(),
                                    [](const auto* use) { return use->share & FILE_SHARE_DELETE; });
    }

    void Forget(const std::string& id) {
        extras_.erase(id);
        disk_.Drop("file:" + id);
    }

    void Remove(const fs::path& native) {
        ForgetNames();
        const auto facts = Facts(native);
        std::error_code error;
        if (fs::remove(native, error) && facts && facts->links <= 1) Forget(facts->id);
    }

    DWORD Move(std::u16string_view from, std::u16string_view to, bool replace);
    DWORD Copy(std::u16string_view from, std::u16string_view to, bool failIfExists);

    const fs::path root;
    std::recursive_mutex mutex;
    std::vector<DelayedMove> delayed;
    std::map<char16_t, std::pair<std::uint64_t, std::uint64_t>> space;  // by drive: total, free

private:
    static std::string Id(const struct statx& info) {
        return std::to_string(info.stx_dev_major) + "." + std::to_string(info.stx_dev_minor) + "." +
               std::to_string(info.stx_ino) + "." + std::to_string(info.stx_btime.tv_sec) + "." +
               std::to_string(info.stx_btime.tv_nsec);
    }

    // The name as the disk spells it: an exact match first, then without regard to case.
    std::optional<std::string> OnDisk(const fs::path& folder, std::u16string_view name) const {
        const std::string exact = ToUtf8(name);
        std::error_code error;
        if (fs::exists(fs::symlink_status(folder / exact, error))) return exact;
        return names_.Find(folder, name);
    }

    // Of the folder that was searched last. Without them, each new file would cost a look at all others.
    class Names {
    public:
        std::optional<std::string> Find(const fs::path& folder, std::u16string_view name) {
            std::error_code error;
            const auto changed = fs::last_write_time(folder, error);
            if (folder != folder_ || changed != changed_) {
                spelled_.clear();
                for (const auto& entry : fs::directory_iterator(folder, error)) Insert(entry.path());
                folder_ = folder;
                changed_ = changed;
            }
            const auto found = spelled_.find(FoldCase(name));
            return found == spelled_.end() ? std::nullopt : std::optional(found->second);
        }
        void Add(const fs::path& native) {
            if (native.parent_path() != folder_) return;
            Insert(native);
            std::error_code error;
            changed_ = fs::last_write_time(folder_, error);
        }

    private:
        void Insert(const fs::path& native) {
            const fs::path name = native.filename();
            spelled_.emplace(FoldCase(ToUtf16(name.native())), name);
        }

        fs::path folder_;
        fs::file_time_type changed_;
        std::unordered_map<std::u16string, std::string> spelled_;
    };

    static std::string Encode(const Extra& extra) {
        std::string text = std::to_string(extra.attributes) + " " + std::to_string(extra.created);
        if (!extra.security) return text;
        const Descriptor& security = *extra.security;
        text += " " + (security.owner.empty() ? "-" : security.owner) + (security.isProtected ? " P" : " .") +
                (security.dacl ? " D" : " .");
        if (security.dacl) {
            for (const AccessEntry& entry : *security.dacl)
                text += std::string(entry.allow ? " + " : " - ") + std::to_string(entry.flags) + " " +
                        std::to_string(entry.mask) + " " + entry.sid;
        }
        return text;
    }

    static Extra Decode(std::string_view text) {
        std::istringstream in{std::string(text)};
        Extra extra;
        in >> extra.attributes >> extra.created;
        std::string owner, isProtected, dacl;
        if (!(in >> owner >> isProtected >> dacl)) return extra;
        extra.security = Descriptor{owner == "-" ? "" : owner, isProtected == "P", std::nullopt};
        if (dacl != "D") return extra;
        extra.security->dacl.emplace();
        std::string kind, sid;
        int flags;
        DWORD mask;
        while (in >> kind >> flags >> mask >> sid)
            extra.security->dacl->push_back({kind == "+", static_cast<BYTE>(flags), mask, sid});
        return extra;
    }

    Store& disk_;
    Clock& clock_;
    mutable Names names_;
    std::map<std::string, Extra> extras_;
    std::map<std::string, std::weak_ptr<OpenFile>> open_;
};

namespace {

FileStore& Disk() {
    return Parts().files.store();
}

// Files moved or deleted while open keep their handles; the last one carries out a pending delete.
bool Conflicts(const OpenFile::Use& a, const OpenFile::Use& b) {
    const auto needed = [](DWORD access) {
        DWORD share = 0;
        if (access & (FILE_READ_DATA | 0x20)) share |= FILE_SHARE_READ;
        if (access & (FILE_WRITE_DATA | FILE_APPEND_DATA)) share |= FILE_SHARE_WRITE;
        if (access & DELETE) share |= FILE_SHARE_DELETE;
        return share;
    };
    const DWORD ofA = needed(a.access), ofB = needed(b.access);
    if (!ofA || !ofB) return false;  // who only looks at attributes or security disturbs nobody
    return (ofA & ~b.share) || (ofB & ~a.share);
}

int OpenNative(const fs::path& native, DWORD access, bool folder, bool linkItself) {
    if (folder || linkItself) return open(native.c_str(), O_PATH | (linkItself ? O_NOFOLLOW : 0) | O_CLOEXEC);
    const bool writes = access & (FILE_WRITE_DATA | FILE_APPEND_DATA | DELETE);
    return open(native.c_str(), (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC);
}

template <class T>
Opened<T> Find(HANDLE handle) {
    return Parts().handles.Find<T>(handle);
}

WIN32_FIND_DATAW FindData(const FileFacts& facts, std::u16string_view name) {
    constexpr DWORD kJunction = 0xA0000003, kSymbolicLink = 0xA000000C;
    WIN32_FIND_DATAW data{facts.attributes,
                          ToFileTime(facts.created),
                          ToFileTime(facts.accessed),
                          ToFileTime(facts.written),
                          static_cast<DWORD>(facts.size >> 32),
                          static_cast<DWORD>(facts.size)};
    if (facts.isLink()) data.dwReserved0 = facts.isFolder() ? kJunction : kSymbolicLink;
    CopyText(name, data.cFileName, std::size(data.cFileName));
    return data;
}

std::u16string_view WithoutTrailingSlash(std::u16string_view path) {
    while (path.size() > 3 && (path.back() == u'\\' || path.back() == u'/')) path.remove_suffix(1);
    return path;
}

bool MayOwn(const Token& token, const std::string& sid) {
    return sid == token.user || std::ranges::count(token.groups, sid, &Group::sid) > 0;
}

// Under the disk's lock. Answers the error.
DWORD ChangeSecurity(const std::string& id, DWORD parts, const void* owner, const ACL* dacl) {
    Extra extra = Disk().ExtraOf(id);
    if (!extra.security) extra.security.emplace();
    if (parts & OWNER_SECURITY_INFORMATION) extra.security->owner = SidText(owner);
    if (parts & DACL_SECURITY_INFORMATION) {
        extra.security->isProtected = parts & PROTECTED_DACL_SECURITY_INFORMATION;
        extra.security->dacl = dacl ? std::optional(ReadAcl(dacl)) : std::nullopt;
    }
    return DiskError([&] { Disk().SetExtra(id, std::move(extra)); });
}

}  // namespace

FileHandle::~FileHandle() {
    if (file && Machine::Exists()) {
        auto& disk = Disk();
        std::scoped_lock lock(disk.mutex);
        file->deletePending |= deleteOnClose;
        disk.EndUse(*file, use);
    }
    if (fd >= 0) close(fd);
}

HANDLE CreateFileW(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* attributes,
                   DWORD disposition, DWORD flags, HANDLE) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    if (const DWORD error = Enter(__func__, View(name))) return fail(error);
    if (disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING) return fail(ERROR_INVALID_PARAMETER);
    if (View(name).starts_with(kPipes)) return OpenPipe(View(name), access);
    if (View(name).starts_with(kDevices) && View(name).rfind(u'\\') < kDevices.size())
        return OpenDevice(name, access);

    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    const bool exists = place.error == 0;
    const bool creates = disposition != OPEN_EXISTING && disposition != TRUNCATE_EXISTING;
    if (place.error && (place.error != ERROR_FILE_NOT_FOUND || !creates)) return fail(place.error);
    if (exists && disposition == CREATE_NEW) return fail(ERROR_FILE_EXISTS);

    const bool linkItself = flags & FILE_FLAG_OPEN_REPARSE_POINT;
    std::optional<FileFacts> facts = exists ? disk.Facts(place.native, !linkItself) : std::nullopt;
    if (exists && !facts) return fail(ERROR_FILE_NOT_FOUND);  // a link to nowhere
    const bool folder = facts && facts->isFolder();
    if (folder && !(flags & FILE_FLAG_BACKUP_SEMANTICS)) return fail(ERROR_ACCESS_DENIED);

    OpenFile::Use use{MapGeneric(access, kFileRights), share};
    if (access & MAXIMUM_ALLOWED) use.access |= kFileRights.all;
    if (flags & FILE_FLAG_DELETE_ON_CLOSE) use.access |= DELETE;
    const bool cuts = exists && (disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING);
    const bool writes = cuts || (use.access & (FILE_WRITE_DATA | FILE_APPEND_DATA));
    const DWORD checked = cuts ? use.access | FILE_WRITE_DATA : use.access;
    const auto open = facts ? disk.FindOpen(facts->id) : nullptr;
    if (!disk.MayAccess(exists ? place.native : place.native.parent_path(), checked))
        return fail(ERROR_ACCESS_DENIED);
    if (facts && (facts->attributes & FILE_ATTRIBUTE_READONLY) && writes && !folder)
        return fail(ERROR_ACCESS_DENIED);
    if (open && open->deletePending) return fail(ERROR_ACCESS_DENIED);
    if (open && std::any_of(open->uses.begin(), open->uses.end(),
                            [&](const OpenFile::Use* other) { return Conflicts(*other, use); }))
        return fail(ERROR_SHARING_VIOLATION);

    if (!exists || cuts) {
        const int fd = ::open(place.native.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0600);
        if (fd < 0) return fail(ErrorOf(errno));
        close(fd);
        if (exists) {
            disk.Touch(place.native);
        } else if (const DWORD error = disk.Created(place.native, flags, ReadDescriptor(attributes))) {
            return fail(error);
        }
        facts = disk.Facts(place.native, true);
    }

    auto handle = std::make_shared<FileHandle>();
    handle->path = disk.Full(View(name));
    handle->folder = folder;
    handle->deleteOnClose = flags & FILE_FLAG_DELETE_ON_CLOSE;
    handle->use = use;
    handle->fd = OpenNative(place.native, use.access, folder, linkItself && facts->isLink());
    if (handle->fd < 0) return fail(ErrorOf(errno));
    handle->file = disk.ShareOpen(facts->id, place.native);
    handle->file->uses.push_back(&handle->use);
    SetLastError(exists && (disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS) ? ERROR_ALREADY_EXISTS
                                                                                        : 0);
    return Parts().handles.Add(handle, use.access, __func__);
}

BOOL ReadFile(HANDLE handle, void* buffer, DWORD bytes, DWORD* read, void* overlapped) {
    const auto file = Find<FileHandle>(handle);
    const auto pipe = Find<PipeEnd>(handle);
    const Entered entered = EnterTransfer(__func__, file ? file->path : pipe ? pipe->name : u"");
    if (entered.error) return Fail(entered.error);
    if (pipe) return pipe->Read(buffer, std::min(bytes, entered.transfer.value_or(bytes)), read, overlapped);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & FILE_READ_DATA)) return Fail(ERROR_ACCESS_DENIED);
    const ssize_t got = ::read(file->fd, buffer, std::min(bytes, entered.transfer.value_or(bytes)));
    if (got < 0) return Fail(ErrorOf(errno));
    if (read) *read = static_cast<DWORD>(got);
    return TRUE;
}

BOOL WriteFile(HANDLE handle, const void* buffer, DWORD bytes, DWORD* written, void* overlapped) {
    const auto file = Find<FileHandle>(handle);
    const auto pipe = Find<PipeEnd>(handle);
    const Entered entered = EnterTransfer(__func__, file ? file->path : pipe ? pipe->name : u"");
    if (entered.error) return Fail(entered.error);
    if (pipe)
        return pipe->Write(buffer, std::min(bytes, entered.transfer.value_or(bytes)), written, overlapped);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & (FILE_WRITE_DATA | FILE_APPEND_DATA))) return Fail(ERROR_ACCESS_DENIED);
    if (!(file.access & FILE_WRITE_DATA)) lseek(file->fd, 0, SEEK_END);
    const ssize_t put = ::write(file->fd, buffer, std::min(bytes, entered.transfer.value_or(bytes)));
    if (put < 0) return Fail(ErrorOf(errno));
    const timespec now = ToTimespec(Parts().clock.Now());
    const timespec times[2] = {now, now};
    futimens(file->fd, times);
    if (written) *written = static_cast<DWORD>(put);
    return TRUE;
}

BOOL SetFilePointerEx(HANDLE handle, LONGLONG distance, LONGLONG* position, DWORD origin) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (origin > FILE_END) return Fail(ERROR_INVALID_PARAMETER);
    const off_t now = lseek(file->fd, distance, static_cast<int>(origin));
    if (now < 0) return Fail(ERROR_NEGATIVE_SEEK);
    if (position) *position = now;
    return TRUE;
}

DWORD SetFilePointer(HANDLE handle, LONG distance, LONG* distanceHigh, DWORD origin) {
    if (const DWORD error = Enter(__func__)) return Fail(error, 0xFFFFFFFFu);
    LONGLONG whole = distance;
    if (distanceHigh)
        whole = static_cast<LONGLONG>(std::uint64_t(std::uint32_t(*distanceHigh)) << 32 | DWORD(distance));
    LONGLONG position;
    if (!SetFilePointerEx(handle, whole, &position, origin)) return 0xFFFFFFFF;
    if (distanceHigh) *distanceHigh = static_cast<LONG>(position >> 32);
    SetLastError(0);  // 0xFFFFFFFF may be a place, too
    return static_cast<DWORD>(position);
}

BOOL SetEndOfFile(HANDLE handle) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & FILE_WRITE_DATA)) return Fail(ERROR_ACCESS_DENIED);
    return ftruncate(file->fd, lseek(file->fd, 0, SEEK_CUR)) == 0 ? TRUE : Fail(ErrorOf(errno));
}

BOOL GetFileSizeEx(HANDLE handle, LONGLONG* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    struct stat info;
    if (fstat(file->fd, &info) != 0) return Fail(ErrorOf(errno));
    *size = file->folder ? 0 : info.st_size;
    return TRUE;
}

BOOL FlushFileBuffers(HANDLE handle) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (Find<PipeEnd>(handle)) return TRUE;  // no write waits
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & (FILE_WRITE_DATA | FILE_APPEND_DATA))) return Fail(ERROR_ACCESS_DENIED);
    return fsync(file->fd) == 0 ? TRUE : Fail(ErrorOf(errno));
}

BOOL GetFileInformationByHandle(HANDLE handle, BY_HANDLE_FILE_INFORMATION* information) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    std::scoped_lock lock(Disk().mutex);
    auto facts = Disk().FactsOf(file->fd);
    if (!facts) return Fail(ERROR_INVALID_HANDLE);
    *information = {facts->attributes,
                    ToFileTime(facts->created),
                    ToFileTime(facts->accessed),
                    ToFileTime(facts->written),
                    0x564F4C31,
                    static_cast<DWORD>(facts->size >> 32),
                    static_cast<DWORD>(facts->size),
                    facts->links,
                    static_cast<DWORD>(facts->index >> 32),
                    static_cast<DWORD>(facts->index)};
    return TRUE;
}

DWORD GetFinalPathNameByHandleW(HANDLE handle, WCHAR* buffer, DWORD size, DWORD flags) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail<DWORD>(ERROR_INVALID_HANDLE);
    if (flags != 0) return Fail<DWORD>(ERROR_INVALID_PARAMETER);
    std::error_code ignored;
    const fs::path native = fs::read_symlink("/proc/self/fd/" + std::to_string(file->fd), ignored);
    std::u16string path = ToUtf16(native.lexically_relative(Disk().root).native());
    if (path.size() == 1) path += u'/';
    if (path.find(u'/') != 1 || path[0] == u'.') return Fail<DWORD>(ERROR_PATH_NOT_FOUND);  // on no drive
    std::replace(path.begin(), path.end(), u'/', u'\\');
    return CopyText(u"\\\\?\\" + path.insert(1, u":"), buffer, size);
}

DWORD SetSecurityInfo(HANDLE handle, int kind, DWORD parts, const void*, const void*, const ACL* dacl,
                      const ACL*) {
    if (const DWORD error = Enter(__func__)) return error;
    if ((parts & ~PROTECTED_DACL_SECURITY_INFORMATION) != DACL_SECURITY_INFORMATION)
        return ERROR_NOT_SUPPORTED;
    if (kind == SE_REGISTRY_KEY) return SetKeySecurity(handle, parts, dacl);
    if (kind != SE_FILE_OBJECT) return ERROR_NOT_SUPPORTED;
    const auto file = Find<FileHandle>(handle);
    if (!file) return ERROR_INVALID_HANDLE;
    if (!(file.access & WRITE_DAC)) return ERROR_ACCESS_DENIED;
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    return ChangeSecurity(file->file->id, parts, nullptr, dacl);
}

DWORD SetNamedSecurityInfoW(const WCHAR* name, int kind, DWORD parts, const void* owner, const void*,
                            const ACL* dacl, const ACL*) {
    if (const DWORD error = Enter(__func__, View(name))) return error;
    constexpr DWORD kKnown =
        OWNER_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION;
    if (kind != SE_FILE_OBJECT || (parts & ~kKnown)) return ERROR_NOT_SUPPORTED;
    const bool setsOwner = parts & OWNER_SECURITY_INFORMATION;
    if (setsOwner && !owner) return ERROR_INVALID_PARAMETER;
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return place.error ? place.error : ERROR_FILE_NOT_FOUND;
    const DWORD needed = (setsOwner ? WRITE_OWNER : 0) | (parts & DACL_SECURITY_INFORMATION ? WRITE_DAC : 0);
    if (!disk.MayAccess(place.native, needed)) return ERROR_ACCESS_DENIED;
    if (setsOwner && !MayOwn(CurrentThread().EffectiveToken(), SidText(owner))) return ERROR_INVALID_OWNER;
    return ChangeSecurity(facts->id, parts, owner, dacl);
}

BOOL GetFileTime(HANDLE handle, FILETIME* created, FILETIME* accessed, FILETIME* written) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    std::scoped_lock lock(Disk().mutex);
    const auto facts = Disk().FactsOf(file->fd);
    if (!facts) return Fail(ERROR_INVALID_HANDLE);
    if (created) *created = ToFileTime(facts->created);
    if (accessed) *accessed = ToFileTime(facts->accessed);
    if (written) *written = ToFileTime(facts->written);
    return TRUE;
}

NTSTATUS NtSetInformationFile(HANDLE handle, IO_STATUS_BLOCK*, const void* data, ULONG size,
                              int informationClass) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return StatusOf(ERROR_INVALID_HANDLE);
    if (informationClass == FileEndOfFileInformation) {
        if (!(file.access & FILE_WRITE_DATA)) return StatusOf(ERROR_ACCESS_DENIED);
        LONGLONG end;
        if (size != sizeof(end)) return StatusOf(ERROR_BAD_LENGTH);
        std::memcpy(&end, data, sizeof(end));
        return ftruncate(file->fd, end) == 0 ? 0 : StatusOf(ERROR_INVALID_PARAMETER);
    }
    if (informationClass == FileDispositionInformation) {
        if (!(file.access & DELETE)) return StatusOf(ERROR_ACCESS_DENIED);
        if (size < 1) return StatusOf(ERROR_BAD_LENGTH);
        std::scoped_lock lock(Disk().mutex);
        std::error_code ignored;
        if (file->folder && !fs::is_empty(file->file->native, ignored)) return StatusOf(ERROR_DIR_NOT_EMPTY);
        file->file->deletePending = *static_cast<const BYTE*>(data);
        return 0;
    }
    return static_cast<NTSTATUS>(0xC0000003);  // no such class
}

BOOL GetFileAttributesExW(const WCHAR* name, int, WIN32_FILE_ATTRIBUTE_DATA* data) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return Fail(place.error ? place.error : ERROR_FILE_NOT_FOUND);
    *data = {facts->attributes,
             ToFileTime(facts->created),
             ToFileTime(facts->accessed),
             ToFileTime(facts->written),
             static_cast<DWORD>(facts->size >> 32),
             static_cast<DWORD>(facts->size)};
    return TRUE;
}

DWORD GetFileAttributesW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error, INVALID_FILE_ATTRIBUTES);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    return facts ? facts->attributes
                 : Fail(place.error ? place.error : ERROR_FILE_NOT_FOUND, INVALID_FILE_ATTRIBUTES);
}

namespace {

HANDLE StartSearch(const char* function, std::u16string_view pattern, WIN32_FIND_DATAW* data) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const std::u16string full = disk.Full(pattern);
    const std::size_t border = full.rfind(u'\\');
    const std::u16string mask = full.substr(border + 1);
    const Located folder = disk.Locate(std::u16string_view(full).substr(0, border + 1));
    if (mask.empty()) return fail(ERROR_FILE_NOT_FOUND);
    if (folder.error) return fail(folder.error == ERROR_FILE_NOT_FOUND ? ERROR_PATH_NOT_FOUND : folder.error);
    if (!fs::is_directory(folder.native)) return fail(ERROR_DIRECTORY);
    if (!disk.MayAccess(folder.native, FILE_READ_DATA)) return fail(ERROR_ACCESS_DENIED);

    auto search = std::make_shared<Search>();
    search->pattern = full;
    for (const auto& entry : fs::directory_iterator(folder.native)) {
        const std::u16string name = ToUtf16(entry.path().filename().native());
        const auto facts = Matches(name, mask) ? disk.Facts(entry.path()) : std::nullopt;
        if (facts) search->found.push_back(FindData(*facts, name));
    }
    std::sort(search->found.begin(), search->found.end(),
              [](const auto& a, const auto& b) { return NoCaseLess()(a.cFileName, b.cFileName); });
    if (!folder.isRoot) {
        const auto facts = disk.Facts(folder.native, true);
        std::vector<WIN32_FIND_DATAW> dots;
        for (const auto* name : {u".", u".."})
            if (Matches(name, mask)) dots.push_back(FindData(*facts, name));
        search->found.insert(search->found.begin(), dots.begin(), dots.end());
    }
    if (search->found.empty()) return fail(ERROR_FILE_NOT_FOUND);
    *data = search->found[search->next++];
    return Parts().handles.Add(search, 0, function);
}

}  // namespace

HANDLE FindFirstFileExW(const WCHAR* pattern, int level, WIN32_FIND_DATAW* data, int search, void*, DWORD) {
    if (const DWORD error = Enter(__func__, View(pattern))) return Fail(error, INVALID_HANDLE_VALUE);
    if (level != 0 || search != 0) return Fail(ERROR_INVALID_PARAMETER, INVALID_HANDLE_VALUE);
    return StartSearch(__func__, View(pattern), data);
}

HANDLE FindFirstFileW(const WCHAR* pattern, WIN32_FIND_DATAW* data) {
    if (const DWORD error = Enter(__func__, View(pattern))) return Fail(error, INVALID_HANDLE_VALUE);
    return StartSearch(__func__, View(pattern), data);
}

BOOL FindNextFileW(HANDLE handle, WIN32_FIND_DATAW* data) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto search = Find<Search>(handle);
    if (!search) return Fail(ERROR_INVALID_HANDLE);
    if (search->next == search->found.size()) return Fail(ERROR_NO_MORE_FILES);
    *data = search->found[search->next++];
    return TRUE;
}

BOOL FindClose(HANDLE search) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Search>(search);
}

BOOL CreateDirectoryW(const WCHAR* name, const SECURITY_ATTRIBUTES* attributes) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    if (!place.error) return Fail(ERROR_ALREADY_EXISTS);
    if (place.error != ERROR_FILE_NOT_FOUND) return Fail(place.error);
    if (!disk.MayAccess(place.native.parent_path(), FILE_APPEND_DATA)) return Fail(ERROR_ACCESS_DENIED);
    std::error_code error;
    if (!fs::create_directory(place.native, error)) return Fail(ErrorOf(error.value()));
    const DWORD refused = disk.Created(place.native, 0, ReadDescriptor(attributes));
    return refused ? Fail(refused) : TRUE;
}

BOOL RemoveDirectoryW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(WithoutTrailingSlash(View(name)));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return Fail(place.error);
    if (!facts->isFolder()) return Fail(ERROR_DIRECTORY);
    if (place.isRoot || !disk.MayAccess(place.native, DELETE)) return Fail(ERROR_ACCESS_DENIED);
    if (!facts->isLink() && !fs::is_empty(place.native)) return Fail(ERROR_DIR_NOT_EMPTY);
    if (!disk.SharesDelete(facts->id)) return Fail(ERROR_SHARING_VIOLATION);
    disk.Remove(place.native);
    return TRUE;
}

BOOL DeleteFileW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return Fail(place.error);
    const bool refused = facts->isFolder() || (facts->attributes & FILE_ATTRIBUTE_READONLY) ||
                         !disk.MayAccess(place.native, DELETE);
    if (refused) return Fail(ERROR_ACCESS_DENIED);
    if (!disk.SharesDelete(facts->id)) return Fail(ERROR_SHARING_VIOLATION);
    if (const auto open = disk.FindOpen(facts->id); open && !open->uses.empty()) {
        open->deletePending = true;
    } else {
        disk.Remove(place.native);
    }
    return TRUE;
}

DWORD FileStore::Move(std::u16string_view from, std::u16string_view to, bool replace) {
    const Located source = Locate(WithoutTrailingSlash(from));
    const Located target = Locate(WithoutTrailingSlash(to));
    const auto facts = source.error ? std::nullopt : Facts(source.native);
    if (!facts) return source.error;
    if (target.error && target.error != ERROR_FILE_NOT_FOUND) return target.error;
    if (!MayAccess(source.native, DELETE)) return ERROR_ACCESS_DENIED;
    if (!SharesDelete(facts->id)) return ERROR_SHARING_VIOLATION;
    fs::path native = target.native;
    std::string replaced;
    if (!target.error) {
        const auto old = Facts(target.native);
        if (old->id == facts->id) {
            native = target.native.parent_path() / ToUtf8(target.name);  // only the spelling changes
        } else {
            if (!replace) return ERROR_ALREADY_EXISTS;
            if (old->isFolder() || (old->attributes & FILE_ATTRIBUTE_READONLY) ||
                !MayAccess(target.native, DELETE))
                return ERROR_ACCESS_DENIED;
            if (!SharesDelete(old->id)) return ERROR_SHARING_VIOLATION;
            replaced = old->id;
        }
    }
    std::error_code error;
    fs::rename(source.native, native, error);
    ForgetNames();
    if (error) return ErrorOf(error.value());
    if (!replaced.empty()) Forget(replaced);
    if (const auto open = FindOpen(facts->id)) open->native = native;
    return 0;
}

DWORD FileStore::Copy(std::u16string_view from, std::u16string_view to, bool failIfExists) {
    const Located source = Locate(from);
    const Located target = Locate(to);
    const auto facts = source.error ? std::nullopt : Facts(source.native, true);
    if (!facts) return source.error ? source.error : ERROR_FILE_NOT_FOUND;
    if (target.error && target.error != ERROR_FILE_NOT_FOUND) return target.error;
    if (facts->isFolder() || !MayAccess(source.native, FILE_READ_DATA)) return ERROR_ACCESS_DENIED;
    if (!target.error) {
        const auto old = Facts(target.native, true);
        if (failIfExists) return ERROR_FILE_EXISTS;
        if (!old || old->isFolder() || (old->attributes & FILE_ATTRIBUTE_READONLY))
            return ERROR_ACCESS_DENIED;
        if (const auto open = FindOpen(old->id); open && !open->uses.empty()) return ERROR_SHARING_VIOLATION;
    }
    const bool allowed = target.error ? MayAccess(target.native.parent_path(), FILE_WRITE_DATA)
                                      : MayAccess(target.native, FILE_WRITE_DATA);
    if (!allowed) return ERROR_ACCESS_DENIED;
    std::error_code error;
    fs::copy_file(source.native, target.native, fs::copy_options::overwrite_existing, error);
    if (error && target.error) Remove(target.native);  // half a copy
    if (error) return ErrorOf(error.value());
    if (const DWORD refused = target.error ? Created(target.native, facts->attributes, std::nullopt) : 0)
        return refused;
    const timespec written = ToTimespec(facts->written);
    const timespec times[2] = {written, written};
    utimensat(AT_FDCWD, target.native.c_str(), times, 0);
    return 0;
}

BOOL MoveFileExW(const WCHAR* from, const WCHAR* to, DWORD flags) {
    if (const DWORD error = Enter(__func__, View(from))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const bool replace = flags & MOVEFILE_REPLACE_EXISTING;
    if (flags & MOVEFILE_DELAY_UNTIL_REBOOT) {
        disk.delayed.push_back({disk.Full(View(from)), to ? disk.Full(View(to)) : u"", replace});
        return TRUE;
    }
    if (!to) return Fail(ERROR_INVALID_PARAMETER);
    const DWORD error = disk.Move(View(from), View(to), replace);
    return error ? Fail(error) : TRUE;
}

BOOL MoveFileW(const WCHAR* from, const WCHAR* to) {
    if (const DWORD error = Enter(__func__, View(from))) return Fail(error);
    std::scoped_lock lock(Disk().mutex);
    const DWORD error = Disk().Move(View(from), View(to), false);
    return error ? Fail(error) : TRUE;
}

BOOL ReplaceFileW(const WCHAR* replaced, const WCHAR* replacement, const WCHAR* backup, DWORD, void*, void*) {
    if (const DWORD error = Enter(__func__, View(replaced))) return Fail(error);
    if (backup) return Fail(ERROR_NOT_SUPPORTED);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(replaced));
    const auto old = place.error ? std::nullopt : disk.Facts(place.native);
    if (!old) return Fail(place.error ? place.error : ERROR_FILE_NOT_FOUND);
    Extra kept = disk.ExtraOf(old->id);
    kept.created = old->created;
    const Located source = disk.Locate(View(replacement));
    const auto fresh = source.error ? std::nullopt : disk.Facts(source.native);
    if (!fresh) return Fail(source.error ? source.error : ERROR_FILE_NOT_FOUND);

    // Before the move, so that the file is never there without its security.
    const Extra own = disk.ExtraOf(fresh->id);
    DWORD error = DiskError([&] { disk.SetExtra(fresh->id, kept); });
    if (!error) error = disk.Move(View(replacement), View(replaced), true);
    if (!error) return TRUE;
    DiskError([&] { disk.SetExtra(fresh->id, own); });
    return Fail(error);
}

BOOL CopyFileW(const WCHAR* from, const WCHAR* to, BOOL failIfExists) {
    if (const DWORD error = Enter(__func__, View(from))) return Fail(error);
    std::scoped_lock lock(Disk().mutex);
    const DWORD error = Disk().Copy(View(from), View(to), failIfExists);
    return error ? Fail(error) : TRUE;
}

void RunDelayedMoves() {
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    for (const DelayedMove& move : std::exchange(disk.delayed, {})) {
        if (!move.to.empty()) {
            disk.Move(move.from, move.to, move.replace);
        } else if (const Located place = disk.Locate(WithoutTrailingSlash(move.from)); !place.error) {
            disk.Remove(place.native);
        }
    }
}

DWORD GetFullPathNameW(const WCHAR* name, DWORD size, WCHAR* buffer, WCHAR** filePart) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<DWORD>(error);
    if (View(name).empty()) return Fail<DWORD>(ERROR_INVALID_NAME);
    const DWORD length = CopyText(Disk().Full(View(name)), buffer, size);
    if (filePart && length < size) {
        const std::size_t border = std::u16string_view(buffer).rfind(u'\\');
        *filePart = border + 1 < length ? buffer + border + 1 : nullptr;
    }
    return length;
}

DWORD GetLongPathNameW(const WCHAR* name, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<DWORD>(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const Located place = disk.Locate(View(name));
    if (place.error) return Fail<DWORD>(place.error);
    std::u16string path = ToUtf16(fs::relative(place.native.parent_path(), disk.root).native() + "/" +
                                  place.native.filename().native());
    if (place.isRoot) path = ToUtf16(place.native.filename().native()) + u"/";
    std::replace(path.begin(), path.end(), u'/', u'\\');
    return CopyText(path.insert(1, u":"), buffer, size);
}

UINT GetTempFileNameW(const WCHAR* folder, const WCHAR* prefix, UINT number, WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(folder))) return Fail<UINT>(error);
    if (number != 0) return Fail<UINT>(ERROR_NOT_SUPPORTED);
    const std::u16string start = std::u16string(WithoutTrailingSlash(View(folder))) + u"\\" +
                                 std::u16string(View(prefix).substr(0, 3));
    for (number = 1; number <= 0xFFFF; ++number) {
        char ending[9];
        std::snprintf(ending, sizeof(ending), "%X.tmp", number);
        CopyText(start + ToUtf16(ending), name, 260);
        const HANDLE file = CreateFileW(name, GENERIC_READ, 0, nullptr, CREATE_NEW, 0, {});
        if (file != INVALID_HANDLE_VALUE) return CloseHandle(file), number;
        if (GetLastError() != ERROR_FILE_EXISTS) return 0;
    }
    return 0;
}

DWORD GetCurrentDirectoryW(DWORD size, WCHAR* buffer) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto& process = CurrentThread().process;
    std::scoped_lock lock(process->mutex);
    return CopyText(process->folder, buffer, size);
}

UINT GetWindowsDirectoryW(WCHAR* buffer, UINT size) {
    if (const DWORD error = Enter(__func__)) return Fail<UINT>(error);
    return CopyText(u"C:\\Windows", buffer, size);
}

UINT GetSystemDirectoryW(WCHAR* buffer, UINT size) {
    if (const DWORD error = Enter(__func__)) return Fail<UINT>(error);
    return CopyText(u"C:\\Windows\\System32", buffer, size);
}

BOOL GetDiskFreeSpaceExW(const WCHAR* folder, ULONGLONG* freeToCaller, ULONGLONG* total, ULONGLONG* free) {
    if (const DWORD error = Enter(__func__, View(folder))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const std::u16string path = disk.Full(View(folder).empty() ? u"." : View(folder));
    const Located place = disk.Locate(path);
    if (place.error) return Fail(place.error == ERROR_INVALID_NAME ? place.error : ERROR_PATH_NOT_FOUND);
    constexpr std::uint64_t kGiB = 1ull << 30;
    const auto known = disk.space.find(FoldCase(path[0]));
    const auto [all, left] = known == disk.space.end() ? std::pair{256 * kGiB, 128 * kGiB} : known->second;
    if (freeToCaller) *freeToCaller = left;
    if (total) *total = all;
    if (free) *free = left;
    return TRUE;
}

std::shared_ptr<FileStore> MakeFileStore(const fs::path& root, Store& store, Clock& clock) {
    return std::make_shared<FileStore>(root, store, clock);
}

Files::Files(std::shared_ptr<FileStore> store) : store_(std::move(store)) {}

fs::path Files::NativePath(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    fs::path native = store_->Locate(path).native;
    store_->ForgetNames();
    return native;
}

void Files::MakeFolder(std::u16string_view path) {
    MakeFolders(NativePath(path));
}

void Files::Write(std::u16string_view path, std::string_view bytes) {
    std::scoped_lock lock(store_->mutex);
    const fs::path native = fs::weakly_canonical(NativePath(path));  // a link stays one
    MakeFolders(native.parent_path());
    store_->Write(native, bytes);
}

std::string Files::Read(std::u16string_view path) const {
    return ReadWhole(NativePath(path)).value_or("");
}

bool Files::Exists(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    return store_->Locate(path).error == 0;
}

namespace {

// Changes what the machine keeps beside a file; the file has to exist.
template <class Change>
void ChangeExtra(FileStore& store, std::u16string_view path, Change change) {
    std::scoped_lock lock(store.mutex);
    const auto facts = store.Facts(store.Locate(path).native);
    if (!facts) throw std::invalid_argument("no such file: " + ToUtf8(path));
    Extra extra = store.ExtraOf(facts->id);
    change(extra);
    store.SetExtra(facts->id, std::move(extra));
}

}  // namespace

void Files::SetAttributes(std::u16string_view path, DWORD attributes) {
    ChangeExtra(*store_, path, [&](Extra& extra) { extra.attributes = attributes & kStored; });
}

void Files::SetCreationTime(std::u16string_view path, std::uint64_t time) {
    ChangeExtra(*store_, path, [&](Extra& extra) { extra.created = time; });
}

void Files::SetSecurity(std::u16string_view path, const SecurityInfo& security) {
    ChangeExtra(*store_, path, [&](Extra& extra) { extra.security = FromInfo(security); });
}

SecurityInfo Files::SecurityOf(std::u16string_view path) const {
    std::scoped_lock lock(store_->mutex);
    const auto security = store_->SecurityOf(store_->Locate(path).native);
    return security ? Describe(*security) : SecurityInfo{};
}

void Files::SetDiskSpace(char16_t drive, std::uint64_t total, std::uint64_t free) {
    std::scoped_lock lock(store_->mutex);
    store_->space[FoldCase(drive)] = {total, free};
}

std::vector<std::pair<std::u16string, std::u16string>> Files::DelayedMoves() const {
    std::scoped_lock lock(store_->mutex);
    std::vector<std::pair<std::u16string, std::u16string>> moves;
    for (const DelayedMove& move : store_->delayed) moves.emplace_back(move.from, move.to);
    return moves;
}

}  // namespace winapi
