#include "file_store.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "kernel.h"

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

// Rejects "..", because \\?\ paths aren't normalized and could lead out of the machine.
bool IsNameValid(std::u16string_view name) {
    return name != u"." && name != u".." && std::all_of(name.begin(), name.end(), [](char16_t c) {
               return c >= 0x20 && std::u16string_view(u"<>:\"/|?*").find(c) == std::u16string_view::npos;
           });
}

bool BeginsWithDrive(std::u16string_view path) {
    return path.size() >= 2 && path[1] == u':' && FoldCase(path[0]) >= u'A' && FoldCase(path[0]) <= u'Z';
}

std::string Id(const struct statx& info) {
    return std::to_string(info.stx_dev_major) + "." + std::to_string(info.stx_dev_minor) + "." +
           std::to_string(info.stx_ino) + "." + std::to_string(info.stx_btime.tv_sec) + "." +
           std::to_string(info.stx_btime.tv_nsec);
}

constexpr std::string_view kStoredMove = "move:";

std::string MoveKey(std::size_t number) {
    return std::string(kStoredMove) + std::to_string(1'000'000 + number);  // fixed length, to sort by number
}

std::string Encode(const FileExtra& extra) {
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

FileExtra Decode(std::string_view text) {
    std::istringstream in{std::string(text)};
    FileExtra extra;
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

}  // namespace

std::u16string_view WithoutTrailingSlash(std::u16string_view path) {
    while (path.size() > 3 && (path.back() == u'\\' || path.back() == u'/')) path.remove_suffix(1);
    return path;
}

FileStore::FileStore(const fs::path& folder, Store& disk, Clock& clock)
    : root(fs::canonical(folder)), disk_(disk), clock_(clock) {
    for (const auto part : {"C/Windows/System32/drivers", "C/Windows/Temp", "C/Program Files",
                            "C/ProgramData", "C/Program Files (x86)", "C/Users"})
        MakeFolders(root / part);
    disk_.ForEach("file:", [&](std::string_view key, std::string_view data) {
        extras_[std::string(key.substr(5))] = Decode(data);
    });
    disk_.ForEach(kStoredMove, [&](std::string_view, std::string_view move) {
        const std::size_t border = move.find('\0');
        delayed.push_back(
            {ToUtf16(move.substr(1, border - 1)), ToUtf16(move.substr(border + 1)), move[0] == 'R'});
    });
}

std::u16string FileStore::Full(std::u16string_view path) const {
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
        auto part = whole.substr(at, end - at);
        if (part == u"..") {
            if (!parts.empty()) parts.pop_back();
        } else if (part != u".") {
            // Windows ignores dots and spaces at the end of a path.
            if (end == whole.size()) part = part.substr(0, part.find_last_not_of(u". ") + 1);
            if (!part.empty()) parts.push_back(part);
        }
        at = end + 1;
    }
    std::u16string full = text.substr(0, 2);
    for (const auto part : parts) full.append(u"\\").append(part);
    if (parts.empty() || (whole.ends_with(u"\\") && !parts.empty())) full += u'\\';
    return full;
}

LocatedFile FileStore::Locate(std::u16string_view path) const {
    std::u16string full = Full(path);
    std::u16string_view rest(full);
    if (rest.starts_with(u"\\\\?\\")) rest.remove_prefix(4);
    if (!BeginsWithDrive(rest)) return {.error = rest.empty() ? 3u : 123u};
    LocatedFile result{.native = root / ToUtf8(FoldCase(rest.substr(0, 1)))};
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

std::optional<FileFacts> FileStore::Facts(const fs::path& native, bool followLink) {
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
        facts.attributes = FILE_ATTRIBUTE_REPARSE_POINT | (junction ? FILE_ATTRIBUTE_DIRECTORY : 0) | stored;
    } else if (S_ISDIR(info.stx_mode)) {
        facts.attributes = FILE_ATTRIBUTE_DIRECTORY | stored;
    } else {
        facts.attributes = FILE_ATTRIBUTE_ARCHIVE | stored;
        facts.size = info.stx_size;
        facts.links = info.stx_nlink;
    }
    facts.written = ToTicks(info.stx_mtime);
    facts.accessed = std::max(ToTicks(info.stx_atime), facts.written);
    facts.created = extra != extras_.end() && extra->second.created ? extra->second.created : facts.written;
    facts.index = info.stx_ino;
    return facts;
}

FileExtra FileStore::ExtraOf(const std::string& id) const {
    const auto extra = extras_.find(id);
    return extra == extras_.end() ? FileExtra{} : extra->second;
}

void FileStore::SetExtra(const std::string& id, FileExtra extra) {
    disk_.Put("file:" + id, Encode(extra));
    extras_[id] = std::move(extra);
}

std::optional<Descriptor> FileStore::SecurityOf(const fs::path& native) {
    if (native == root || !native.has_relative_path()) return std::nullopt;
    const auto facts = Facts(native);
    const auto extra = facts ? extras_.find(facts->id) : extras_.end();
    const auto own = extra == extras_.end() ? std::nullopt : extra->second.security;
    if (own && own->isProtected) return own;
    return WithInherited(own, SecurityOf(native.parent_path()), facts && facts->isFolder());
}

// Rights on the folder can replace those to delete a file and read its attributes.
bool FileStore::MayAccess(const fs::path& native, DWORD access) {
    constexpr DWORD kDeleteChild = 0x0040;
    const auto may = [&](const fs::path& file, DWORD rights) {
        const auto security = SecurityOf(file);
        return AccessCheck(CurrentThread().EffectiveToken(), security ? &*security : nullptr, rights,
                           kFileRights);
    };
    if (may(native, access)) return true;
    DWORD ofFolder = 0;
    if ((access & DELETE) && may(native.parent_path(), kDeleteChild)) ofFolder |= DELETE;
    if ((access & FILE_READ_ATTRIBUTES) && may(native.parent_path(), FILE_READ_DATA))
        ofFolder |= FILE_READ_ATTRIBUTES;
    return ofFolder && may(native, access & ~ofFolder);
}

DWORD FileStore::Created(const fs::path& native, DWORD attributes, std::optional<Descriptor> security) {
    Touch(native);
    const auto facts = Facts(native);
    if (!facts) return ERROR_FILE_NOT_FOUND;
    names_.Add(native);
    if (!security) security.emplace();
    if (security->owner.empty()) security->owner = CurrentThread().EffectiveToken().user;
    const DWORD error =
        DiskError([&] { SetExtra(facts->id, {attributes & kStored, clock_.Now(), std::move(security)}); });
    if (error) Remove(native);
    return error;
}

void FileStore::Write(const fs::path& native, std::string_view bytes) {
    ForgetNames();
    const fs::path fresh = root / "file.new";  // not on a drive, where a kill would leave it visible
    const auto old = Facts(native);
    WriteWhole(native, bytes, fresh, [&] {
        Touch(fresh);
        SetExtra(Facts(fresh).value().id, old ? ExtraOf(old->id) : FileExtra{.created = clock_.Now()});
    });
    if (old && old->links <= 1) Forget(old->id);
}

void FileStore::Touch(const fs::path& native) const {
    const timespec now = ToTimespec(clock_.Now());
    const timespec times[2] = {now, now};
    utimensat(AT_FDCWD, native.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void FileStore::Touch(int fd) const {
    const timespec now = ToTimespec(clock_.Now());
    const timespec times[2] = {now, now};
    futimens(fd, times);
}

std::shared_ptr<OpenFile> FileStore::FindOpen(const std::string& id) const {
    const auto open = open_.find(id);
    return open == open_.end() ? nullptr : open->second.lock();
}

std::shared_ptr<OpenFile> FileStore::ShareOpen(const std::string& id, const fs::path& native) {
    if (auto open = FindOpen(id)) return open;
    auto open = std::make_shared<OpenFile>();
    open->id = id;
    open->native = native;
    open_[id] = open;
    return open;
}

void FileStore::EndUse(OpenFile& file, const OpenFile::Use& use) {
    std::erase(file.uses, &use);
    if (!file.uses.empty()) return;
    // Another file may have replaced this one.
    const auto isThere = [&](bool followLink) {
        const auto facts = Facts(file.native, followLink);
        return facts && facts->id == file.id;
    };
    if (file.deletePending && (isThere(false) || isThere(true))) Remove(file.native);
    open_.erase(file.id);
}

bool FileStore::SharesDelete(const std::string& id) const {
    const auto open = FindOpen(id);
    return !open || std::all_of(open->uses.begin(), open->uses.end(),
                                [](const auto* use) { return use->share & FILE_SHARE_DELETE; });
}

void FileStore::Forget(const std::string& id) {
    extras_.erase(id);
    disk_.Drop("file:" + id);
}

DWORD FileStore::Remove(const fs::path& native) {
    ForgetNames();
    const auto facts = Facts(native);
    std::error_code error;
    if (fs::remove(native, error) && facts && facts->links <= 1) Forget(facts->id);
    return error ? ErrorOf(error.value()) : 0;
}

std::optional<std::string> FileStore::OnDisk(const fs::path& folder, std::u16string_view name) const {
    const std::string exact = ToUtf8(name);
    std::error_code error;
    if (fs::exists(fs::symlink_status(folder / exact, error))) return exact;
    return names_.Find(folder, name);
}

// --- Names

std::optional<std::string> FileStore::Names::Find(const fs::path& folder, std::u16string_view name) {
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

void FileStore::Names::Add(const fs::path& native) {
    if (native.parent_path() != folder_) return;
    Insert(native);
    std::error_code error;
    changed_ = fs::last_write_time(folder_, error);
}

void FileStore::Names::Insert(const fs::path& native) {
    const fs::path name = native.filename();
    spelled_.emplace(FoldCase(ToUtf16(name.native())), name);
}

// --- Moves and copies

// Moved files keep their access rights, even those inherited from the old folder.
void FileStore::KeepSecurity(const fs::path& source, const fs::path& target, const FileFacts& facts) {
    if (source.parent_path() == target.parent_path()) return;
    const auto listIn = [&](const fs::path& folder) {
        const auto security = WithInherited(std::nullopt, SecurityOf(folder), facts.isFolder());
        return security ? security->dacl : std::nullopt;
    };
    if (listIn(source.parent_path()) == listIn(target.parent_path())) return;
    FileExtra extra = ExtraOf(facts.id);
    extra.security = SecurityOf(source).value_or(Descriptor());
    extra.security->isProtected = true;
    SetExtra(facts.id, std::move(extra));
}

DWORD FileStore::Move(std::u16string_view from, std::u16string_view to, bool replace) {
    const LocatedFile source = Locate(WithoutTrailingSlash(from));
    const LocatedFile target = Locate(WithoutTrailingSlash(to));
    const auto facts = source.error ? std::nullopt : Facts(source.native);
    if (!facts) return source.error;
    if (target.error && target.error != ERROR_FILE_NOT_FOUND) return target.error;
    if (!MayAccess(source.native, DELETE) ||
        !MayAccess(target.native.parent_path(), facts->isFolder() ? FILE_APPEND_DATA : FILE_WRITE_DATA))
        return ERROR_ACCESS_DENIED;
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
    if (const DWORD refused = DiskError([&] { KeepSecurity(source.native, native, *facts); })) return refused;
    std::error_code error;
    fs::rename(source.native, native, error);
    ForgetNames();
    if (error) return ErrorOf(error.value());
    if (!replaced.empty()) Forget(replaced);
    if (const auto open = FindOpen(facts->id)) open->native = native;
    return 0;
}

DWORD FileStore::Copy(std::u16string_view from, std::u16string_view to, bool failIfExists) {
    const LocatedFile source = Locate(from);
    const LocatedFile target = Locate(to);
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
    if (error && target.error) Remove(target.native);  // incomplete copy
    if (error) return ErrorOf(error.value());
    if (const DWORD refused = target.error ? Created(target.native, facts->attributes, std::nullopt) : 0)
        return refused;
    const timespec written = ToTimespec(facts->written);
    const timespec times[2] = {written, written};
    utimensat(AT_FDCWD, target.native.c_str(), times, 0);
    return 0;
}

DWORD FileStore::Delay(DelayedMove move) {
    const std::string value = (move.replace ? 'R' : '-') + ToUtf8(move.from) + '\0' + ToUtf8(move.to);
    const DWORD error = DiskError([&] { disk_.Put(MoveKey(delayed.size()), value); });
    if (!error) delayed.push_back(std::move(move));
    return error;
}

void FileStore::RunDelayed() {
    const std::vector<DelayedMove> moves = std::exchange(delayed, {});
    for (const DelayedMove& move : moves) {
        if (!move.to.empty()) {
            Move(move.from, move.to, move.replace);
        } else if (const LocatedFile place = Locate(WithoutTrailingSlash(move.from)); !place.error) {
            Remove(place.native);
        }
    }
    for (std::size_t i = 0; i < moves.size(); ++i) disk_.Drop(MoveKey(i));
}

void RunDelayedMoves() {
    FileStore& disk = Parts().files.store();
    std::scoped_lock lock(disk.mutex);
    disk.RunDelayed();
}

// --- Access for tests and the host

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
    const fs::path native = fs::weakly_canonical(NativePath(path));  // writes to the target of a link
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

// Changes metadata. Throws if there is no such file.
template <class Change>
void ChangeExtra(FileStore& store, std::u16string_view path, Change change) {
    std::scoped_lock lock(store.mutex);
    const auto facts = store.Facts(store.Locate(path).native);
    if (!facts) throw std::invalid_argument("no such file: " + ToUtf8(path));
    FileExtra extra = store.ExtraOf(facts->id);
    change(extra);
    store.SetExtra(facts->id, std::move(extra));
}

}  // namespace

void Files::SetAttributes(std::u16string_view path, DWORD attributes) {
    ChangeExtra(*store_, path, [&](FileExtra& extra) { extra.attributes = attributes & kStored; });
}

void Files::SetCreationTime(std::u16string_view path, std::uint64_t time) {
    ChangeExtra(*store_, path, [&](FileExtra& extra) { extra.created = time; });
}

void Files::SetSecurity(std::u16string_view path, const SecurityInfo& security) {
    ChangeExtra(*store_, path, [&](FileExtra& extra) { extra.security = FromInfo(security); });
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
