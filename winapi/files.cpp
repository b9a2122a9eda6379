/*
 * Implements the Windows file calls on top of the Linux files that a FileStore manages. A call by
 * name resolves the path with Locate, checks rights and sharing, and then acts, all under the
 * disk's mutex. A call by handle finds a FileHandle or Search in the handle table and, where
 * rights matter, checks those granted when the handle was opened. Handles of one file share an
 * OpenFile: its list of uses decides which new opens conflict, and its deletion mark takes effect
 * when the last handle ends. Searches work on a list of results gathered when they start, so going
 * through it doesn't touch the disk.
 */
#include "winapi/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "file_store.h"
#include "kernel.h"
#include "winapi/open_files.h"

namespace fs = std::filesystem;

namespace winapi {
namespace {

// An open file or folder. It must stay at one address while open, because the shared OpenFile
// keeps a pointer to its `use`.
struct FileHandle final : Object {
    ~FileHandle() override;
    std::string Describe() const override { return "File " + ToUtf8(path); }

    std::u16string path;
    // For folders, and for links opened as such, this is an O_PATH descriptor. It can be examined,
    // but not read or written.
    int fd = -1;
    bool folder = false;
    // Merged into the shared deletion mark only when this handle ends, so until then it doesn't
    // keep others from opening the file.
    bool deleteOnClose = false;
    // Stays null until the file is open, which tells the destructor that there is no use to end.
    std::shared_ptr<OpenFile> file;
    OpenFile::Use use{};
};

// The results of a search as they were when it started. Later changes to the folder don't show up
// in it.
struct Search final : Object {
    std::string Describe() const override { return "Search " + ToUtf8(pattern); }
    std::u16string pattern;
    std::vector<WIN32_FIND_DATAW> found;
    // Index of the entry to return next. StartSearch hands out entry 0 itself, so FindNextFileW
    // begins with entry 1.
    std::size_t next = 0;
};

// Matches * and ?, ignoring case. "*.*" matches all names, even without a dot.
bool Matches(std::u16string_view name, std::u16string_view pattern) {
    if (pattern == u"*.*") return true;
    // `star` is the last star passed in the pattern, and `resume` is where the name continues
    // after the text that star has taken so far. With "abcbd" and "a*bd", the star first takes
    // nothing, then "b", then "bc", after which "bd" fits the rest.
    std::size_t n = 0, p = 0, star = std::u16string_view::npos, resume = 0;
    while (n < name.size()) {
        // A star in the pattern must not count as an ordinary character here, since Linux names
        // may contain stars too.
        if (p < pattern.size() &&
            (pattern[p] == u'?' || (pattern[p] != u'*' && FoldCase(pattern[p]) == FoldCase(name[n])))) {
            ++n, ++p;
        } else if (p < pattern.size() && pattern[p] == u'*') {
            star = p++;
            resume = n;
        } else if (star != std::u16string_view::npos) {
            // Mismatch: let the last star take one more character and try the rest of the pattern
            // again. Earlier stars need no retry, as the last one can take whatever they would
            // have taken.
            p = star + 1;
            n = ++resume;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == u'*') ++p;
    // The name is used up, so only stars may be left: "ab" matches "ab**" but not "ab?".
    return p == pattern.size();
}

// Doesn't lock anything. Callers take the store's mutex themselves where the called method needs
// it.
FileStore& Disk() {
    return Parts().files.store();
}

// Two uses conflict if either one accesses the file in a way that the other doesn't share. If A
// reads and shares reading, and B writes and shares both, A's reading is fine but B's writing
// isn't shared by A, so they conflict.
bool Conflicts(const OpenFile::Use& a, const OpenFile::Use& b) {
    const auto needed = [](DWORD access) {
        DWORD share = 0;
        if (access & (FILE_READ_DATA | 0x20)) share |= FILE_SHARE_READ;
        if (access & (FILE_WRITE_DATA | FILE_APPEND_DATA)) share |= FILE_SHARE_WRITE;
        if (access & DELETE) share |= FILE_SHARE_DELETE;
        return share;
    };
    const DWORD ofA = needed(a.access), ofB = needed(b.access);
    if (!ofA || !ofB) return false;  // accessing only attributes or security never conflicts
    // Checks both directions, so the order of the opens doesn't matter.
    return (ofA & ~b.share) || (ofB & ~a.share);
}

// Callers who may add files to the folder get all requested rights to the new file.
bool MayOpen(const LocatedFile& place, DWORD access) {
    return place.error ? Disk().MayAccess(place.native.parent_path(), FILE_WRITE_DATA)
                       : Disk().MayAccess(place.native, access);
}

// The read-only attribute doesn't protect folders.
bool IsReadOnlyFile(const FileFacts& facts) {
    return (facts.attributes & FILE_ATTRIBUTE_READONLY) && !facts.isFolder();
}

// Returns the error if the file is about to be deleted or this use conflicts with another, otherwise 0.
DWORD CheckSharing(const std::string& id, const OpenFile::Use& use) {
    const auto open = Disk().FindOpen(id);
    if (!open) return 0;
    if (open->deletePending) return ERROR_ACCESS_DENIED;
    const auto excludes = [&](const OpenFile::Use* other) { return Conflicts(*other, use); };
    return std::ranges::any_of(open->uses, excludes) ? ERROR_SHARING_VIOLATION : 0;
}

// Returns a descriptor, or -1 with errno set. Files opened for writing are also readable through
// it, so the descriptor doesn't enforce the caller's rights; ReadFile and WriteFile must check the
// handle's access.
int OpenNative(const fs::path& native, DWORD access, bool folder, bool linkItself) {
    // O_PATH is what lets O_NOFOLLOW open a link itself; an ordinary open would fail on it with
    // ELOOP.
    if (folder || linkItself) return open(native.c_str(), O_PATH | (linkItself ? O_NOFOLLOW : 0) | O_CLOEXEC);
    const bool writes = access & (FILE_WRITE_DATA | FILE_APPEND_DATA | DELETE);
    return open(native.c_str(), (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC);
}

// The result tests false if the handle isn't an open T, which lets ReadFile and WriteFile try
// files and pipes in turn. It also carries the access granted to the handle.
template <class T>
Opened<T> Find(HANDLE handle) {
    return Parts().handles.Find<T>(handle);
}

// The size is split into two halves: 0x100000005 bytes give a high part of 1 and a low part of 5.
WIN32_FIND_DATAW FindData(const FileFacts& facts, std::u16string_view name) {
    constexpr DWORD kJunction = 0xA0000003, kSymbolicLink = 0xA000000C;
    WIN32_FIND_DATAW data{facts.attributes,
                          ToFileTime(facts.created),
                          ToFileTime(facts.accessed),
                          ToFileTime(facts.written),
                          static_cast<DWORD>(facts.size >> 32),
                          static_cast<DWORD>(facts.size)};
    // For links, this field holds the reparse tag, by which callers tell the kinds of links apart.
    if (facts.isLink()) data.dwReserved0 = facts.isFolder() ? kJunction : kSymbolicLink;
    CopyText(name, data.cFileName, std::size(data.cFileName));
    return data;
}

// Callers may make themselves the owner, or one of their groups if the token marks it as a
// possible owner.
bool MayOwn(const Token& token, const std::string& sid) {
    return sid == token.user || std::ranges::any_of(token.groups, [&](const Group& group) {
               return group.sid == sid && (group.attributes & SE_GROUP_OWNER);
           });
}

}  // namespace

FileHandle::~FileHandle() {
    // Handles may outlive the machine. Its store is then out of reach, but the descriptor must
    // still be closed.
    if (file && Machine::Exists()) {
        auto& disk = Disk();
        std::scoped_lock lock(disk.mutex);
        // Only ever adds the mark, so closing a handle without the flag keeps a deletion requested
        // elsewhere. It must be set before EndUse, which may be ending the last use.
        file->deletePending |= deleteOnClose;
        disk.EndUse(*file, use);
    }
    if (fd >= 0) close(fd);
}

// The checks go from parameters to path, rights and sharing, and only then does the disk change,
// so a call refused by them leaves an existing file intact. The mutex is held from the lookup
// until the use is listed; otherwise another thread could open the file in a conflicting way after
// the check.
HANDLE CreateFileW(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* attributes,
                   DWORD disposition, DWORD flags, HANDLE) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    if (const DWORD error = Enter(__func__, View(name))) return fail(error);
    // Relies on the five dispositions being consecutive numbers.
    if (disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING) return fail(ERROR_INVALID_PARAMETER);
    if (View(name).starts_with(kPipes)) return OpenPipe(View(name), access);
    // A device name has no backslash after the prefix. With one, it's a path and goes on to the
    // disk.
    if (View(name).starts_with(kDevices) && View(name).rfind(u'\\') < kDevices.size())
        return OpenDevice(name, access);

    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const LocatedFile place = disk.Locate(View(name));
    const bool exists = place.error == 0;
    const bool creates = disposition != OPEN_EXISTING && disposition != TRUNCATE_EXISTING;
    // Only a missing last part can be created. A missing folder or an invalid name fails with any
    // disposition.
    if (place.error && (place.error != ERROR_FILE_NOT_FOUND || !creates)) return fail(place.error);
    if (exists && disposition == CREATE_NEW) return fail(ERROR_FILE_EXISTS);

    const bool linkItself = flags & FILE_FLAG_OPEN_REPARSE_POINT;
    // Normally describes the target of a link, so rights, attributes and sharing are those of the
    // file that is really opened.
    std::optional<FileFacts> facts = exists ? disk.Facts(place.native, !linkItself) : std::nullopt;
    if (exists && !facts) return fail(ERROR_FILE_NOT_FOUND);  // a link without a target
    const bool folder = facts && facts->isFolder();
    if (folder && !(flags & FILE_FLAG_BACKUP_SEMANTICS)) return fail(ERROR_ACCESS_DENIED);

    // Generic rights become specific ones first, because the checks below and in later calls test
    // single bits such as FILE_READ_DATA.
    OpenFile::Use use{MapGeneric(access, kFileRights), share};
    if (access & MAXIMUM_ALLOWED) use.access |= kFileRights.all;
    // Deleting on close needs the right to delete, and it conflicts with handles that don't share
    // deletion.
    if (flags & FILE_FLAG_DELETE_ON_CLOSE) use.access |= DELETE;
    // Whether an existing file loses its content. OPEN_ALWAYS isn't among these, as it keeps the
    // content.
    const bool cuts = exists && (disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING);
    const bool writes = cuts || (use.access & (FILE_WRITE_DATA | FILE_APPEND_DATA));
    // These extra rights are required but not granted. Opening an existing file with GENERIC_READ
    // and CREATE_ALWAYS needs the right to write, yet the handle still can't write.
    const DWORD checked = use.access | FILE_READ_ATTRIBUTES | (cuts ? FILE_WRITE_DATA : 0);
    // `facts` is empty for a new file, so one that is created read-only can still be written
    // through the handle that creates it.
    if (!MayOpen(place, checked) || (writes && facts && IsReadOnlyFile(*facts)))
        return fail(ERROR_ACCESS_DENIED);
    if (const DWORD error = facts ? CheckSharing(facts->id, use) : 0) return fail(error);

    if (!exists || cuts) {
        // This descriptor only creates or empties the file. The handle gets its own below, opened
        // according to the requested access.
        const int fd = ::open(place.native.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0600);
        if (fd < 0) return fail(ErrorOf(errno));
        close(fd);
        // An emptied file keeps its attributes and security, so `flags` and `attributes` matter
        // only for a new one.
        if (exists) {
            disk.Touch(place.native);
        } else if (const DWORD error = disk.Created(place.native, flags, ReadDescriptor(attributes))) {
            return fail(error);
        }
        // A new file had no facts until now, and its id is needed to share the open state.
        facts = disk.Facts(place.native, true);
    }

    auto handle = std::make_shared<FileHandle>();
    handle->path = disk.Full(View(name));
    handle->folder = folder;
    handle->deleteOnClose = flags & FILE_FLAG_DELETE_ON_CLOSE;
    handle->use = use;
    // The flag for links has no effect on other files; they get an ordinary descriptor that can be
    // read.
    handle->fd = OpenNative(place.native, use.access, folder, linkItself && facts->isLink());
    // On failure, the handle is destroyed while `file` is still null, so no use is ended that was
    // never listed.
    if (handle->fd < 0) return fail(ErrorOf(errno));
    handle->file = disk.ShareOpen(facts->id, place.native);
    // From here on, other opens are checked against this use. The destructor takes it off the list
    // again.
    handle->file->uses.push_back(&handle->use);
    // The last error is set on success too: it's how callers learn whether the file existed
    // before. The 0 clears an older error.
    SetLastError(exists && (disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS) ? ERROR_ALREADY_EXISTS
                                                                                        : 0);
    return Parts().handles.Add(handle, use.access, __func__);
}

// Reads from a file at its current position or from a pipe. EnterTransfer may lower the number of
// bytes: if 4096 are requested and it allows 1000, at most 1000 are read, so callers must look at
// `read`.
BOOL ReadFile(HANDLE handle, void* buffer, DWORD bytes, DWORD* read, void* overlapped) {
    const auto file = Find<FileHandle>(handle);
    const auto pipe = Find<PipeEnd>(handle);
    const Entered entered = EnterTransfer(__func__, file ? file->path : pipe ? pipe->name : u"");
    if (entered.error) return Fail(entered.error);
    if (pipe) return pipe->Read(buffer, std::min(bytes, entered.transfer.value_or(bytes)), read, overlapped);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    // Needed because the descriptor of a handle opened only for writing can also read.
    if (!(file.access & FILE_READ_DATA)) return Fail(ERROR_ACCESS_DENIED);
    const ssize_t got = ::read(file->fd, buffer, std::min(bytes, entered.transfer.value_or(bytes)));
    if (got < 0) return Fail(ErrorOf(errno));
    // At the end of the file, the call succeeds with 0 bytes.
    if (read) *read = static_cast<DWORD>(got);
    return TRUE;
}

// Like ReadFile, may transfer fewer bytes than requested and still succeed; `written` tells how
// many.
BOOL WriteFile(HANDLE handle, const void* buffer, DWORD bytes, DWORD* written, void* overlapped) {
    const auto file = Find<FileHandle>(handle);
    const auto pipe = Find<PipeEnd>(handle);
    const Entered entered = EnterTransfer(__func__, file ? file->path : pipe ? pipe->name : u"");
    if (entered.error) return Fail(entered.error);
    if (pipe)
        return pipe->Write(buffer, std::min(bytes, entered.transfer.value_or(bytes)), written, overlapped);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & (FILE_WRITE_DATA | FILE_APPEND_DATA))) return Fail(ERROR_ACCESS_DENIED);
    // A handle that may only append writes at the end, wherever SetFilePointerEx has moved it, so
    // it doesn't overwrite existing content.
    if (!(file.access & FILE_WRITE_DATA)) lseek(file->fd, 0, SEEK_END);
    const ssize_t put = ::write(file->fd, buffer, std::min(bytes, entered.transfer.value_or(bytes)));
    if (put < 0) return Fail(ErrorOf(errno));
    // Runs without the disk's mutex, which Touch doesn't need.
    Disk().Touch(file->fd);
    if (written) *written = static_cast<DWORD>(put);
    return TRUE;
}

BOOL SetFilePointerEx(HANDLE handle, LONGLONG distance, LONGLONG* position, DWORD origin) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (origin > FILE_END) return Fail(ERROR_INVALID_PARAMETER);
    // The origin passes unchanged because FILE_BEGIN, FILE_CURRENT and FILE_END have the same
    // values, 0 to 2, as SEEK_SET, SEEK_CUR and SEEK_END. Positions beyond the end are allowed.
    const off_t now = lseek(file->fd, distance, static_cast<int>(origin));
    if (now < 0) return Fail(ERROR_NEGATIVE_SEEK);
    if (position) *position = now;
    return TRUE;
}

DWORD SetFilePointer(HANDLE handle, LONG distance, LONG* distanceHigh, DWORD origin) {
    if (const DWORD error = Enter(__func__)) return Fail(error, 0xFFFFFFFFu);
    // Alone, `distance` is signed, so -1 moves back by one byte. With a high half, it's the
    // unsigned low half: 1 and -1 make 0x1FFFFFFFF. Without the cast to DWORD, its sign would
    // overwrite the high half.
    LONGLONG whole = distance;
    if (distanceHigh)
        whole = static_cast<LONGLONG>(std::uint64_t(std::uint32_t(*distanceHigh)) << 32 | DWORD(distance));
    LONGLONG position;
    // The inner call has already set the last error.
    if (!SetFilePointerEx(handle, whole, &position, origin)) return 0xFFFFFFFF;
    if (distanceHigh) *distanceHigh = static_cast<LONG>(position >> 32);
    SetLastError(0);  // 0xFFFFFFFF may be a valid position
    return static_cast<DWORD>(position);
}

BOOL SetEndOfFile(HANDLE handle) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!(file.access & FILE_WRITE_DATA)) return Fail(ERROR_ACCESS_DENIED);
    // Cuts the file at the current position, or extends it with zeros if the position lies beyond
    // the end.
    return ftruncate(file->fd, lseek(file->fd, 0, SEEK_CUR)) == 0 ? TRUE : Fail(ErrorOf(errno));
}

BOOL GetFileSizeEx(HANDLE handle, LONGLONG* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    struct stat info;
    // fstat also accepts O_PATH descriptors, so this works for folders. Linux gives folders a size
    // of their own, which is replaced by 0.
    if (fstat(file->fd, &info) != 0) return Fail(ErrorOf(errno));
    *size = file->folder ? 0 : info.st_size;
    return TRUE;
}

BOOL FlushFileBuffers(HANDLE handle) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    if (Find<PipeEnd>(handle)) return TRUE;  // closing a pipe doesn't discard data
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
    // Asks by descriptor rather than by path, so the answer is right even if the file has been
    // moved since it was opened.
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

// Returns the path with links resolved, as the kernel knows it now, and not the path that was used
// for opening.
DWORD GetFinalPathNameByHandleW(HANDLE handle, WCHAR* buffer, DWORD size, DWORD flags) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return Fail<DWORD>(ERROR_INVALID_HANDLE);
    if (flags != 0) return Fail<DWORD>(ERROR_INVALID_PARAMETER);
    std::error_code ignored;
    const fs::path native = fs::read_symlink("/proc/self/fd/" + std::to_string(file->fd), ignored);
    // Below the store's root, the first folder is the drive: "x/dir/a" becomes "\\?\x:\dir\a".
    std::u16string path = ToUtf16(native.lexically_relative(Disk().root).native());
    // The root of a drive is just its letter, so it needs the slash to end up as "x:\".
    if (path.size() == 1) path += u'/';
    // Paths outside the root begin with "../", and the root itself has become "./". If the link
    // couldn't be read, the path is empty, which fails here too.
    if (path.find(u'/') != 1 || path[0] == u'.') return Fail<DWORD>(ERROR_PATH_NOT_FOUND);  // not on a drive
    std::replace(path.begin(), path.end(), u'/', u'\\');
    return CopyText(u"\\\\?\\" + path.insert(1, u":"), buffer, size);
}

// Changes the owner, the access list or both, and returns the error instead of setting the last
// error. Registry keys are passed on and support only the list.
DWORD SetSecurityInfo(HANDLE handle, int kind, DWORD parts, const void* owner, const void*, const ACL* dacl,
                      const ACL*) {
    if (const DWORD error = Enter(__func__)) return error;
    constexpr DWORD kOfList = DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION |
                              UNPROTECTED_DACL_SECURITY_INFORMATION;
    if (kind == SE_REGISTRY_KEY)
        return parts & ~kOfList ? ERROR_NOT_SUPPORTED : SetKeySecurity(handle, parts, dacl);
    if (kind != SE_FILE_OBJECT || (parts & ~(kOfList | OWNER_SECURITY_INFORMATION)))
        return ERROR_NOT_SUPPORTED;
    // The two flags about protection count only together with DACL_SECURITY_INFORMATION.
    const bool setsOwner = parts & OWNER_SECURITY_INFORMATION, setsList = parts & DACL_SECURITY_INFORMATION;
    if (setsOwner && !owner) return ERROR_INVALID_PARAMETER;
    const auto file = Find<FileHandle>(handle);
    if (!file) return ERROR_INVALID_HANDLE;
    const DWORD needed = (setsOwner ? WRITE_OWNER : 0) | (setsList ? WRITE_DAC : 0);
    if ((file.access & needed) != needed) return ERROR_ACCESS_DENIED;
    // The right to change the owner isn't enough; the new owner must also be one that the caller's
    // token may assign.
    if (setsOwner && !MayOwn(CurrentThread().EffectiveToken(), SidText(owner))) return ERROR_INVALID_OWNER;

    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    // SetExtra takes the whole record, so the stored one is read, changed and written back under
    // one lock. Parts that aren't mentioned keep their values.
    FileExtra extra = disk.ExtraOf(file->file->id);
    if (!extra.security) extra.security.emplace();
    if (setsOwner) extra.security->owner = SidText(owner);
    if (setsList) {
        // Setting a list without the flag for protection also ends an earlier protection. The
        // check for an empty list below depends on the new value.
        extra.security->isProtected = parts & PROTECTED_DACL_SECURITY_INFORMATION;
        extra.security->dacl = dacl ? std::optional(ReadAcl(dacl)) : std::nullopt;
        // An empty list leaves only inherited entries.
        if (dacl && !dacl->AceCount && !extra.security->isProtected) extra.security->dacl.reset();
    }
    // SetExtra reports failures by throwing, which must not reach the caller of a Windows
    // function.
    return DiskError([&] { disk.SetExtra(file->file->id, std::move(extra)); });
}

// Returns the owner and the list in a single block from malloc: first the SID, then the list.
// `owner` and `descriptor` both point to its start, so the caller frees one pointer and must not
// use the others afterwards.
DWORD GetSecurityInfo(HANDLE handle, int kind, DWORD parts, void** owner, void**, ACL** dacl, ACL**,
                      void** descriptor) {
    if (const DWORD error = Enter(__func__)) return error;
    // Only this exact combination is supported; asking for the owner alone fails too.
    if (kind != SE_FILE_OBJECT || parts != (OWNER_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION))
        return ERROR_NOT_SUPPORTED;
    const auto file = Find<FileHandle>(handle);
    if (!file) return ERROR_INVALID_HANDLE;
    if (!(file.access & READ_CONTROL)) return ERROR_ACCESS_DENIED;
    auto& disk = Disk();
    std::unique_lock lock(disk.mutex);
    // Takes a copy, so the lock can be released before the conversion to bytes.
    const Descriptor security = disk.SecurityOf(file->file->native).value_or(Descriptor());
    lock.unlock();

    std::vector<BYTE> bytes = SidBytes(security.owner.empty() ? kLocalSystem : security.owner);
    // The offset of the list in the block. If the owner's SID takes 16 bytes, the list starts at
    // byte 16.
    const std::size_t ownerSize = bytes.size();
    if (security.dacl) std::ranges::copy(AclBytes(*security.dacl), std::back_inserter(bytes));
    auto* const copy = static_cast<BYTE*>(std::malloc(bytes.size()));
    std::ranges::copy(bytes, copy);
    *owner = *descriptor = copy;
    *dacl = security.dacl ? reinterpret_cast<ACL*>(copy + ownerSize) : nullptr;
    return 0;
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

namespace {

// Returns why an open file or folder can't be deleted, or 0.
DWORD RefusesDeletion(const FileHandle& file) {
    // Callers hold the disk's mutex.
    auto& disk = Disk();
    const fs::path& native = file.file->native;
    const auto facts = disk.FactsOf(file.fd);
    if (!facts) return ERROR_INVALID_HANDLE;
    if (!file.folder) return facts->attributes & FILE_ATTRIBUTE_READONLY ? ERROR_ACCESS_DENIED : 0;
    // Drives are the folders directly below the store's root.
    const bool isDrive = native.parent_path() == disk.root;
    if (isDrive) return ERROR_ACCESS_DENIED;
    std::error_code ignored;  // a folder that can't be read counts as not empty
    // A link may go even if its target has content, because only the link is removed.
    return facts->isLink() || fs::is_empty(native, ignored) ? 0 : ERROR_DIR_NOT_EMPTY;
}

}  // namespace

// Supports two classes: setting the size of the file, and marking it for deletion or taking the
// mark back. Errors are returned as status codes, not as the last error.
NTSTATUS NtSetInformationFile(HANDLE handle, IO_STATUS_BLOCK*, const void* data, ULONG size,
                              int informationClass) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    const auto file = Find<FileHandle>(handle);
    if (!file) return StatusOf(ERROR_INVALID_HANDLE);
    if (informationClass == FileEndOfFileInformation) {
        if (!(file.access & FILE_WRITE_DATA)) return StatusOf(ERROR_ACCESS_DENIED);
        LONGLONG end;
        if (size != sizeof(end)) return StatusOf(ERROR_BAD_LENGTH);
        // Copied because `data` may not be aligned for a LONGLONG.
        std::memcpy(&end, data, sizeof(end));
        // Unlike SetEndOfFile, takes the size from the caller and ignores the current position.
        return ftruncate(file->fd, end) == 0 ? 0 : StatusOf(ERROR_INVALID_PARAMETER);
    }
    if (informationClass == FileDispositionInformation) {
        if (!(file.access & DELETE)) return StatusOf(ERROR_ACCESS_DENIED);
        if (size < 1) return StatusOf(ERROR_BAD_LENGTH);
        std::scoped_lock lock(Disk().mutex);
        const bool deletes = *static_cast<const BYTE*>(data);
        // Only marking can be refused. Taking the mark back needs no check beyond the DELETE
        // right.
        if (const DWORD error = deletes ? RefusesDeletion(*file.object) : 0) return StatusOf(error);
        // The mark belongs to the file, not to the handle: a zero also takes back a deletion
        // requested through DeleteFileW or another handle. While it's set, new opens fail with
        // ERROR_ACCESS_DENIED.
        file->file->deletePending = deletes;
        return 0;
    }
    return static_cast<NTSTATUS>(0xC0000003);  // unknown information class
}

namespace {

// Sets the last error if the file is missing or the caller may not see it.
std::optional<FileFacts> LookAt(const WCHAR* name) {
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const LocatedFile place = disk.Locate(View(name));
    // Doesn't follow links, so callers get the attributes of the link itself.
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return Fail(place.error ? place.error : ERROR_FILE_NOT_FOUND, facts);
    if (!disk.MayAccess(place.native, FILE_READ_ATTRIBUTES))
        return Fail(ERROR_ACCESS_DENIED, std::optional<FileFacts>());
    return facts;
}

}  // namespace

BOOL GetFileAttributesExW(const WCHAR* name, int, WIN32_FILE_ATTRIBUTE_DATA* data) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    const auto facts = LookAt(name);
    if (!facts) return FALSE;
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
    const auto facts = LookAt(name);
    // LookAt has already set the last error.
    return facts ? facts->attributes : INVALID_FILE_ATTRIBUTES;
}

namespace {

// Gathers all matches at once, returns the first in `data` and keeps the rest in the handle.
// `function` is the name of the calling function, for the handle table.
HANDLE StartSearch(const char* function, std::u16string_view pattern, WIN32_FIND_DATAW* data) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const std::u16string full = disk.Full(pattern);
    // "C:\dir\*.txt" is split into the folder "C:\dir\" and the mask "*.txt". The folder keeps its
    // backslash, so that a drive stays "C:\".
    const std::size_t border = full.rfind(u'\\');
    const std::u16string mask = full.substr(border + 1);
    const LocatedFile folder = disk.Locate(std::u16string_view(full).substr(0, border + 1));
    if (mask.empty()) return fail(ERROR_FILE_NOT_FOUND);
    // The missing part is the folder here, not the file that the caller asked for, hence the other
    // code.
    if (folder.error) return fail(folder.error == ERROR_FILE_NOT_FOUND ? ERROR_PATH_NOT_FOUND : folder.error);
    if (!fs::is_directory(folder.native)) return fail(ERROR_DIRECTORY);
    if (!disk.MayAccess(folder.native, FILE_READ_DATA)) return fail(ERROR_ACCESS_DENIED);

    auto search = std::make_shared<Search>();
    search->pattern = full;
    std::error_code refused;
    // Listing errors go to `refused` instead of being thrown. The loop then ends, and the check
    // after it discards the partial result.
    for (fs::directory_iterator entry(folder.native, refused), end; !refused && entry != end;
         entry.increment(refused)) {
        const std::u16string name = ToUtf16(entry->path().filename().native());
        // Facts are read only for names that match, which saves work in large folders. An entry
        // that vanishes in the meantime is skipped.
        const auto facts = Matches(name, mask) ? disk.Facts(entry->path()) : std::nullopt;
        if (facts) search->found.push_back(FindData(*facts, name));
    }
    if (refused) return fail(ErrorOf(refused.value()));
    // Linux lists entries in no particular order. Sorting comes before the dots are inserted, so
    // that those stay in front.
    std::sort(search->found.begin(), search->found.end(),
              [](const auto& a, const auto& b) { return NoCaseLess()(a.cFileName, b.cFileName); });
    // The root of a drive has no "." and "..". Elsewhere they must match the mask like other
    // names: "*" finds them, "*.txt" doesn't.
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
    // `next` stays at the end, so further calls fail in the same way.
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
    const LocatedFile place = disk.Locate(View(name));
    if (!place.error) return Fail(ERROR_ALREADY_EXISTS);
    if (place.error != ERROR_FILE_NOT_FOUND) return Fail(place.error);
    // On a folder, this bit is the right to add subfolders, whereas the one for adding files is
    // FILE_WRITE_DATA.
    if (!disk.MayAccess(place.native.parent_path(), FILE_APPEND_DATA)) return Fail(ERROR_ACCESS_DENIED);
    std::error_code error;
    if (!fs::create_directory(place.native, error)) return Fail(ErrorOf(error.value()));
    // If this fails, Created has removed the folder again, so the caller can simply retry.
    const DWORD refused = disk.Created(place.native, 0, ReadDescriptor(attributes));
    return refused ? Fail(refused) : TRUE;
}

BOOL DeleteFileW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const LocatedFile place = disk.Locate(View(name));
    const auto facts = place.error ? std::nullopt : disk.Facts(place.native);
    if (!facts) return Fail(place.error);
    const bool refused = facts->isFolder() || (facts->attributes & FILE_ATTRIBUTE_READONLY) ||
                         !disk.MayAccess(place.native, DELETE);
    if (refused) return Fail(ERROR_ACCESS_DENIED);
    // One open handle that doesn't share deletion is enough to refuse.
    if (!disk.SharesDelete(facts->id)) return Fail(ERROR_SHARING_VIOLATION);
    // With handles still open, the file is only marked, and the last handle removes it. Without
    // uses, nobody would carry out the mark, so the file is removed right away.
    if (const auto open = disk.FindOpen(facts->id); open && !open->uses.empty()) {
        open->deletePending = true;
    } else if (const DWORD error = disk.Remove(place.native)) {
        return Fail(error);
    }
    return TRUE;
}

BOOL MoveFileExW(const WCHAR* from, const WCHAR* to, DWORD flags) {
    if (const DWORD error = Enter(__func__, View(from))) return Fail(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const bool replace = flags & MOVEFILE_REPLACE_EXISTING;
    if (flags & MOVEFILE_DELAY_UNTIL_REBOOT) {
        // Relative paths are resolved now, because the current folder won't be known at the
        // reboot. Only a delayed move may lack a target, which means deletion.
        const DWORD error = disk.Delay({disk.Full(View(from)), to ? disk.Full(View(to)) : u"", replace});
        return error ? Fail(error) : TRUE;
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

// Moves `replacement` over `replaced`, but keeps the attributes, security and creation time of the
// old file.
BOOL ReplaceFileW(const WCHAR* replaced, const WCHAR* replacement, const WCHAR* backup, DWORD, void*, void*) {
    if (const DWORD error = Enter(__func__, View(replaced))) return Fail(error);
    if (backup) return Fail(ERROR_NOT_SUPPORTED);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const LocatedFile place = disk.Locate(View(replaced));
    const auto old = place.error ? std::nullopt : disk.Facts(place.native);
    if (!old) return Fail(place.error ? place.error : ERROR_FILE_NOT_FOUND);
    FileExtra kept = disk.ExtraOf(old->id);
    kept.created = old->created;
    const LocatedFile source = disk.Locate(View(replacement));
    const auto fresh = source.error ? std::nullopt : disk.Facts(source.native);
    if (!fresh) return Fail(source.error ? source.error : ERROR_FILE_NOT_FOUND);

    // Before the move, so that the file never appears without its security.
    const FileExtra own = disk.ExtraOf(fresh->id);
    DWORD error = DiskError([&] { disk.SetExtra(fresh->id, kept); });
    if (!error) error = disk.Move(View(replacement), View(replaced), true);
    if (!error) return TRUE;
    // The result is dropped on purpose: the caller should get the error that stopped the
    // replacement.
    DiskError([&] { disk.SetExtra(fresh->id, own); });
    return Fail(error);
}

BOOL CopyFileW(const WCHAR* from, const WCHAR* to, BOOL failIfExists) {
    if (const DWORD error = Enter(__func__, View(from))) return Fail(error);
    std::scoped_lock lock(Disk().mutex);
    const DWORD error = Disk().Copy(View(from), View(to), failIfExists);
    return error ? Fail(error) : TRUE;
}

// Works on the text alone, so the file needn't exist and the mutex isn't needed.
DWORD GetFullPathNameW(const WCHAR* name, DWORD size, WCHAR* buffer, WCHAR** filePart) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<DWORD>(error);
    if (View(name).empty()) return Fail<DWORD>(ERROR_INVALID_NAME);
    const DWORD length = CopyText(Disk().Full(View(name)), buffer, size);
    // A length below `size` means that the path fitted. Otherwise the buffer has no usable path to
    // point into.
    if (filePart && length < size) {
        // In "C:\dir\a.txt", the last backslash is at 6, so the file part starts at 7. "C:\dir\"
        // ends there and has none.
        const std::size_t border = std::u16string_view(buffer).rfind(u'\\');
        *filePart = border + 1 < length ? buffer + border + 1 : nullptr;
    }
    return length;
}

DWORD GetLongPathNameW(const WCHAR* name, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<DWORD>(error);
    auto& disk = Disk();
    std::scoped_lock lock(disk.mutex);
    const LocatedFile place = disk.Locate(View(name));
    if (place.error) return Fail<DWORD>(place.error);
    // Locate has replaced the requested spelling with the one on the disk, so this path shows the
    // real upper and lower case.
    std::u16string path = ToUtf16(place.native.lexically_relative(disk.root).native());  // keeps links
    if (place.isRoot) path += u'/';
    std::replace(path.begin(), path.end(), u'/', u'\\');
    return CopyText(path.insert(1, u":"), buffer, size);
}

// Finds the first free name and leaves an empty file there, which reserves it. `name` must have
// room for 260 characters.
UINT GetTempFileNameW(const WCHAR* folder, const WCHAR* prefix, UINT number, WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(folder))) return Fail<UINT>(error);
    if (number != 0) return Fail<UINT>(ERROR_NOT_SUPPORTED);
    // With the folder "C:\Temp", the prefix "abcd" and the number 26, the name becomes
    // "C:\Temp\abc1A.tmp".
    const std::u16string start = std::u16string(WithoutTrailingSlash(View(folder))) + u"\\" +
                                 std::u16string(View(prefix).substr(0, 3));
    for (number = 1; number <= 0xFFFF; ++number) {
        // Room for the longest ending, "FFFF.tmp", and its terminating zero.
        char ending[9];
        std::snprintf(ending, sizeof(ending), "%X.tmp", number);
        constexpr DWORD kRoom = 260;
        if (CopyText(start + ToUtf16(ending), name, kRoom) >= kRoom) return Fail<UINT>(ERROR_BUFFER_OVERFLOW);
        // CREATE_NEW tests and creates in one step, so two callers can't get the same name.
        const HANDLE file = CreateFileW(name, GENERIC_READ, 0, nullptr, CREATE_NEW, 0, {});
        if (file != INVALID_HANDLE_VALUE) return CloseHandle(file), number;
        // Another error, such as a missing folder, would come back with each number, so it ends
        // the search. CreateFileW has set the last error.
        if (GetLastError() != ERROR_FILE_EXISTS) return 0;
    }
    return 0;
}

DWORD GetCurrentDirectoryW(DWORD size, WCHAR* buffer) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto& process = CurrentThread().process;
    // The current folder belongs to the process, so its mutex is taken and not the disk's.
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
    // An empty name stands for the current folder.
    const std::u16string path = disk.Full(View(folder).empty() ? u"." : View(folder));
    const LocatedFile place = disk.Locate(path);
    if (place.error) return Fail(place.error == ERROR_INVALID_NAME ? place.error : ERROR_PATH_NOT_FOUND);
    constexpr std::uint64_t kGiB = 1ull << 30;
    const auto known = disk.space.find(FoldCase(path[0]));
    // Drives without an entry in `space` report 256 GiB, half of it free.
    const auto [all, left] = known == disk.space.end() ? std::pair{256 * kGiB, 128 * kGiB} : known->second;
    // There are no quotas per user, so the caller's share equals the free space of the drive.
    if (freeToCaller) *freeToCaller = left;
    if (total) *total = all;
    if (free) *free = left;
    return TRUE;
}

}  // namespace winapi
