/*
 * Emulates loading libraries, looking up their functions and reading their string and version
 * resources. A store maps handles to modules, and loading or freeing changes reference counts
 * without removing an entry. Load() uses a module the store knows or reads an image file through
 * the machine's files, and its result then serves the lookups by handle. Image files are plain
 * text with name=value lines, from which version blocks are built in memory and later searched.
 * The store doesn't lock itself, so its users take its mutex around each access.
 */
#include "winapi/modules.h"

#include <execinfo.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <sstream>

#include "kernel.h"
#include "winapi/debug.h"
#include "winapi/files.h"
#include "winapi/known_folders.h"
#include "winapi/pipes.h"
#include "winapi/security.h"
#include "winapi/string_resources.h"
#include "winapi/sync.h"
#include "winapi/system.h"
#include "winapi/time.h"

namespace winapi {
namespace {

constexpr char16_t kOpenSsl[] = u"crypto_ssl_1_1.dll";

// An entry outlives its last reference, so loaded tells whether the program currently has the
// module, not whether the entry exists.
struct Module {
    std::u16string path;
    std::vector<Export> exports;
    int loads = 0;   // by the product, except as data
    int loaded = 0;  // current references
    // Set by AddForFile(): the module is then found by its whole path only, and loading it while
    // it has no references reads the file.
    bool needsFile = false;
    ImageFile image;  // as it was when loaded
    // Set once Load() has read the image from disk. When the references are gone, the next load
    // reads the file again and so picks up a changed one.
    bool fromFile = false;
};

// Returns the functions of a library that the product looks up by name.
std::vector<Export> KnownExports(std::u16string_view module) {
    if (module == kOpenSsl) return OpenSslExports();
    if (module == u"ntdll.dll")
        return {{"RtlGetVersion", &RtlGetVersion},
                {"RtlNtStatusToDosError", &RtlNtStatusToDosError},
                {"RtlCaptureStackBackTrace", &RtlCaptureStackBackTrace},
                {"NtSetInformationFile", &NtSetInformationFile},
                {"NtQuerySystemInformation", &NtQuerySystemInformation},
                {"NtPowerInformation", &NtPowerInformation},
                {"NtOpenSection", &NtOpenSection},
                {"RtlAdjustPrivilege", &RtlAdjustPrivilege},
                {"NtCreateEvent", &NtCreateEvent},
                {"NtOpenEvent", &NtOpenEvent}};
    if (module == u"kernel32.dll")
        return {{"GetTimeZoneInformationForYear", &GetTimeZoneInformationForYear},
                {"GetTickCount64", &GetTickCount64},
                {"QueryUnbiasedInterruptTime", &QueryUnbiasedInterruptTime},
                {"GetDllDirectoryW", &GetDllDirectoryW},
                {"GetProductInfo", &GetProductInfo},
                {"GetNativeSystemInfo", &GetNativeSystemInfo},
                {"IsWow64Process2", &IsWow64Process2},
                {"IsWow64Process", &IsWow64Process},
                {"Wow64DisableWow64FsRedirection", &Wow64DisableWow64FsRedirection},
                {"Wow64RevertWow64FsRedirection", &Wow64RevertWow64FsRedirection},
                {"GetComputerNameExW", &GetComputerNameExW},
                {"GetSystemFirmwareTable", &GetSystemFirmwareTable},
                {"EnumSystemFirmwareTables", &EnumSystemFirmwareTables},
                {"IsProcessInJob", &IsProcessInJob},
                {"QueryFullProcessImageNameW", &QueryFullProcessImageNameW},
                {"GetNamedPipeClientProcessId", &GetNamedPipeClientProcessId}};
    if (module == u"advapi32.dll")
        return {{"OpenThreadWaitChainSession", &OpenThreadWaitChainSession},
                {"GetThreadWaitChain", &GetThreadWaitChain},
                {"CloseThreadWaitChainSession", &CloseThreadWaitChainSession},
                {"AddMandatoryAce", &AddMandatoryAce}};
    if (module == u"shell32.dll") return {{"SHGetKnownFolderPath", &SHGetKnownFolderPath}};
    // A library without known functions can still be loaded; GetProcAddress then reports
    // ERROR_PROC_NOT_FOUND for it.
    return {};
}

// Only a dot in the last path component counts as an ending: "ntdll" becomes "ntdll.dll", and
// "C:\v1.2\tool" becomes "C:\v1.2\tool.dll" despite the dot in its folder.
std::u16string WithEnding(std::u16string_view name) {
    const std::size_t file = name.find_last_of(u"\\/");
    const bool bare =
        name.find(u'.', file == std::u16string_view::npos ? 0 : file) == std::u16string_view::npos;
    return std::u16string(name) + (bare ? u".dll" : u"");
}

// Keeps the final backslash, so a file name can be appended directly. Without any backslash, rfind
// returns npos, npos + 1 wraps to 0 and the result is empty.
std::u16string Folder(std::u16string_view path) {
    return std::u16string(path.substr(0, path.rfind(u'\\') + 1));
}

}  // namespace

struct ModuleStore {
    ModuleStore() {
        // These four count as loaded from the start, so GetModuleHandleW finds them without a
        // load. The libraries added below them are known but have to be loaded first.
        for (const auto* name : {u"ntdll.dll", u"kernel32.dll", u"advapi32.dll", u"shell32.dll"})
            Find(AddModule(std::u16string(u"C:\\Windows\\System32\\") + name, KnownExports(name)))->loaded =
                1;
        AddModule(u"C:\\Windows\\System32\\wlanapi.dll", WlanExports());
        AddModule(u"C:\\Windows\\System32\\msi.dll", InstallerExports());
        AddModule(u"C:\\Windows\\System32\\cabinet.dll", CabinetExports());
        AddModule(u"C:\\Windows\\System32\\api-ms-win-core-winrt-l1-1-0.dll", {});
        AddModule(u"C:\\Windows\\System32\\api-ms-win-core-winrt-string-l1-1-0.dll", {});
        const std::u16string product = u"C:\\Program Files\\Product\\";
        AddModule(product + kOpenSsl, KnownExports(kOpenSsl));
        self = AddModule(product + u"bl_vesp.dll", {});
        Find(self)->loaded = 1;
    }

    HMODULE AddModule(std::u16string path, std::vector<Export> exports) {
        // Handles start at 0x10000000 and step by 0x10000, so the second module gets 0x10010000.
        // None is zero, which leaves the zero handle free to mean no module.
        const HMODULE handle{next_};
        next_ += 0x10000;
        modules_[handle] = {std::move(path), std::move(exports)};
        return handle;
    }

    // The pointer stays valid while other modules are added, because a std::map doesn't move its
    // entries and nothing here erases one. The fields behind it still need the mutex.
    Module* Find(HMODULE handle) {
        const auto entry = modules_.find(handle);
        return entry == modules_.end() ? nullptr : &entry->second;
    }

    // Finds a module by path, or by file name if `name` has no folder and the module doesn't need a file.
    HMODULE Find(std::u16string_view name) const {
        // Completing the name first lets "kernel32" find "C:\Windows\System32\kernel32.dll". A
        // name with a folder has to equal the whole path, ignoring case.
        const std::u16string wanted = WithEnding(name);
        const bool bare = wanted.find_first_of(u"\\/") == std::u16string::npos;
        for (const auto& [handle, module] : modules_)
            if (EqualNoCase(bare && !module.needsFile ? FileName(module.path) : module.path, wanted))
                return handle;
        return {};
    }

    // Guards the modules and self. The store's methods don't take it, so a caller can combine
    // several of them in one step; calling an exported function that locks while holding it would
    // deadlock.
    std::mutex mutex;
    // The module that GetModuleHandleExW returns for a lookup by address; SetSelf() changes it.
    HMODULE self{};

private:
    std::map<HMODULE, Module> modules_;
    std::uintptr_t next_ = 0x10000000;
};

namespace {

ModuleStore& Libraries() {
    return Parts().modules.store();
}

// Works in three steps: look the name up, read the image file if needed, then count the reference.
// The mutex is released in between, so no file is read while it is held.
HMODULE Load(std::u16string_view name, bool asData) {
    auto& store = Libraries();
    const std::u16string file = WithEnding(name);
    HMODULE handle = {};
    bool needsFile = true;
    {
        std::scoped_lock lock(store.mutex);
        handle = store.Find(file);
        // An unknown name gives the zero handle, for which Find() returns null, and needsFile
        // stays true. A known module needs its file only if it is tied to one and has no
        // references; built-in modules load without any file.
        if (const Module* const known = store.Find(handle))
            needsFile = (known->needsFile || known->fromFile) && !known->loaded;
    }
    if (needsFile) {
        std::u16string path = file;
        const auto exists = [](const std::u16string& at) { return Parts().files.Exists(at); };
        // A bare name is looked for beside the service's program first and then in the system
        // folder. The second path isn't tested here, because LoadImageFile reports a missing file
        // itself.
        if (file.find(u'\\') == std::u16string::npos) {
            path = Folder(Parts().processes.ServicePath()) + file;
            if (!exists(path)) path = u"C:\\Windows\\System32\\" + file;
        }
        ImageFile image;
        // Returning here leaves the store untouched, so a failed load adds no module and no
        // reference.
        if (const DWORD error = LoadImageFile(path, image)) return Fail<HMODULE>(error);
        std::scoped_lock lock(store.mutex);
        // A module known from before keeps its handle and exports; only its image is replaced.
        if (handle == HMODULE{}) handle = store.AddModule(path, KnownExports(FileName(path)));
        store.Find(handle)->image = std::move(image);
        store.Find(handle)->fromFile = true;
    }
    std::scoped_lock lock(store.mutex);
    Module& module = *store.Find(handle);
    // Every successful load adds a reference, data or not, and FreeLibrary takes one away. loads
    // only grows and leaves out data loads, which lets Loads() tell how often the code itself was
    // wanted.
    ++module.loaded;
    if (!asData) ++module.loads;
    return handle;
}

}  // namespace

HMODULE LoadLibraryExW(const WCHAR* name, HANDLE, DWORD flags) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HMODULE>(error);
    // Either flag makes this a load as data. The other flags have no effect, and neither does the
    // unnamed handle.
    return Load(View(name), flags & (LOAD_LIBRARY_AS_DATAFILE | LOAD_LIBRARY_AS_IMAGE_RESOURCE));
}

HMODULE LoadLibraryW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HMODULE>(error);
    return Load(View(name), false);
}

HMODULE LoadLibraryA(const char* name) {
    const std::u16string wide = ToUtf16(name);
    if (const DWORD error = Enter(__func__, wide)) return Fail<HMODULE>(error);
    return Load(wide, false);
}

BOOL FreeLibrary(HMODULE handle) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    std::scoped_lock lock(Libraries().mutex);
    Module* module = Libraries().Find(handle);
    // A handle stays known after its last release, so the count has to be tested too; it can't
    // fall below zero.
    if (!module || module->loaded == 0) return Fail(ERROR_INVALID_HANDLE);
    --module->loaded;
    return TRUE;
}

FARPROC GetProcAddress(HMODULE handle, const char* name) {
    constexpr std::uintptr_t kLastOrdinal = 0xFFFF;
    // The name argument may be an ordinal instead of a pointer. Values up to 0xFFFF must not be
    // dereferenced, so they become text: 5 turns into "#5" and matches an export listed under that
    // name.
    const auto number = reinterpret_cast<std::uintptr_t>(name);
    const std::string wanted = number <= kLastOrdinal ? "#" + std::to_string(number) : name;
    if (const DWORD error = Enter(__func__, ToUtf16(wanted))) return Fail<FARPROC>(error);
    std::scoped_lock lock(Libraries().mutex);
    const Module* module = Libraries().Find(handle);
    if (!module) return Fail<FARPROC>(ERROR_INVALID_HANDLE);
    for (const Export& entry : module->exports)
        if (entry.name == wanted) return entry.address;
    return Fail<FARPROC>(ERROR_PROC_NOT_FOUND);
}

// Takes no reference, so the caller has nothing to free. A module that is known but not loaded
// counts as not found.
HMODULE GetModuleHandleW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HMODULE>(error);
    auto& store = Libraries();
    std::scoped_lock lock(store.mutex);
    const HMODULE handle = store.Find(View(name));
    const Module* module = store.Find(handle);
    return module && module->loaded ? handle : Fail<HMODULE>(ERROR_MOD_NOT_FOUND);
}

BOOL GetModuleHandleExW(DWORD flags, const WCHAR* name, HMODULE* module) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    auto& store = Libraries();
    // The address itself isn't looked at: any address is taken to lie in self. The other branch
    // must not hold the lock, because GetModuleHandleW takes the same mutex.
    if (flags & GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS) {
        std::scoped_lock lock(store.mutex);
        *module = store.self;
    } else {
        *module = GetModuleHandleW(name);
    }
    return *module == HMODULE{} ? Fail(ERROR_MOD_NOT_FOUND) : TRUE;
}

DWORD GetModuleFileNameW(HMODULE handle, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    // The zero handle asks for the program's own path, so that is the answer unless a module is
    // named.
    std::u16string path = CurrentThread().process->path;
    if (handle != HMODULE{}) {
        std::scoped_lock lock(Libraries().mutex);
        const Module* module = Libraries().Find(handle);
        if (!module) return Fail<DWORD>(ERROR_MOD_NOT_FOUND);
        path = module->path;
    }
    // The strict comparison leaves room for the final zero: a path of 10 characters needs a size
    // of 11. With 10, the buffer gets the first 10 characters and the call fails with that size.
    if (path.size() < size) return CopyText(path, buffer, size);
    std::copy_n(path.begin(), size, buffer);
    return Fail(ERROR_INSUFFICIENT_BUFFER, size);
}

int LoadStringW(HMODULE handle, UINT id, WCHAR* buffer, int size) {
    if (const DWORD error = Enter(__func__, ToUtf16(std::to_string(id)))) return Fail<int>(error);
    std::scoped_lock lock(Libraries().mutex);
    const Module* const module = Libraries().Find(handle);
    // Turning away sizes below 1 also keeps size - 1 below from going negative.
    if (!module || size < 1) return Fail<int>(module ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE);
    const auto& values = module->image.values;
    // String 101 is the value named "text.101" in the image file. A module that was loaded without
    // a file has no such values.
    const auto text = values.find("text." + std::to_string(id));
    if (text == values.end()) return Fail<int>(ERROR_RESOURCE_NAME_NOT_FOUND);
    const std::u16string whole = ToUtf16(text->second);
    // Longer texts are cut to leave room for the final zero: "Hello" with a size of 4 gives "Hel"
    // and returns 3.
    const std::size_t length = whole.copy(buffer, size - 1);
    buffer[length] = 0;
    return static_cast<int>(length);
}

DWORD GetDllDirectoryW(DWORD size, WCHAR* buffer) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    // An empty answer is a valid one, and clearing the last error lets the caller tell it from a
    // failure.
    SetLastError(0);
    return CopyText(u"", buffer, size);
}

WORD RtlCaptureStackBackTrace(ULONG skip, ULONG count, void** frames, ULONG*) {
    // The extra place is for this function's own frame, which backtrace reports first and the copy
    // leaves out. With skip 0 and count 3, four frames are fetched and at most three are returned.
    std::vector<void*> all(skip + count + 1);
    const int found = backtrace(all.data(), static_cast<int>(all.size()));
    // If the stack is shallower than the frames to skip, first equals found, and nothing is
    // copied.
    const int first = std::min<int>(found, static_cast<int>(skip) + 1);
    std::copy(all.begin() + first, all.begin() + found, frames);
    return static_cast<WORD>(found - first);
}

// --- Image files --------------------------------------------------------------------------------------

std::string MakeImageFile(const ImageFile& image) {
    // Writes the form that ReadImageFile reads back. Names must not contain '=' and neither names
    // nor values a line break, or they come back split differently.
    std::string text = "MZ winapi\nversion=" + image.version +
                       "\nlanguage=" + std::to_string(image.language) +
                       "\ncodepage=" + std::to_string(image.codePage) + "\n";
    for (const auto& [name, value] : image.values) text += name + "=" + value + "\n";
    return text;
}

bool ReadImageFile(std::string_view bytes, ImageFile& image) {
    std::istringstream lines{std::string(bytes)};
    std::string line;
    // A wrong first line returns before image is touched, so the caller's contents stay as they
    // were.
    if (!std::getline(lines, line) || line != "MZ winapi") return false;
    image = {};
    while (std::getline(lines, line)) {
        // The first '=' ends the name, so a value may contain more of them. Lines without one are
        // skipped, and a repeated name keeps its last value.
        const std::size_t border = line.find('=');
        if (border == std::string::npos) continue;
        const std::string name = line.substr(0, border), value = line.substr(border + 1);
        const auto number = [&](WORD& out) {
            // from_chars leaves out unchanged if the text is no number or doesn't fit a WORD, so
            // the field keeps its default.
            std::from_chars(value.data(), value.data() + value.size(), out);
        };
        if (name == "version") {
            image.version = value;
        } else if (name == "language") {
            number(image.language);
        } else if (name == "codepage") {
            number(image.codePage);
        } else {
            image.values[name] = value;
        }
    }
    return true;
}

DWORD LoadImageFile(std::u16string_view path, ImageFile& image) {
    if (path.empty() || !Parts().files.Exists(path)) return ERROR_FILE_NOT_FOUND;
    bool isImage = false;
    // The reading runs inside DiskError, which returns the error code, so the verdict on the
    // contents has to leave through isImage. A disk error takes precedence over a bad image.
    const DWORD error = DiskError([&] { isImage = ReadImageFile(Parts().files.Read(path), image); });
    return error ? error : isImage ? 0 : kBadImage;
}

namespace {

// A version resource from GetFileVersionInfoW: this head, then pairs of zero-terminated texts.
struct VersionBlock {
    // Bytes in the whole block, head and texts together. VerQueryValueW gets no size from its
    // caller and finds the end of the texts with this.
    DWORD size;
    VS_FIXEDFILEINFO fixed;
    WORD translation[2];
};

std::string MakeVersionBlock(const ImageFile& image) {
    VersionBlock head{.fixed = {.dwSignature = 0xFEEF04BD, .dwStrucVersion = 0x10000},
                      .translation = {image.language, image.codePage}};
    WORD parts[4] = {};
    const char* at = image.version.data();
    const char* const end = at + image.version.size();
    // Each number ends at the first character that isn't a digit, and one separator is skipped.
    // Parts that are absent stay 0, so "1.2.3" gives 1, 2, 3, 0.
    for (WORD& part : parts) {
        at = std::from_chars(at, end, part).ptr;
        if (at < end) ++at;
    }
    head.fixed.dwFileVersionMS = head.fixed.dwProductVersionMS = (DWORD{parts[0]} << 16) | parts[1];
    head.fixed.dwFileVersionLS = head.fixed.dwProductVersionLS = (DWORD{parts[2]} << 16) | parts[3];

    std::u16string texts;
    constexpr std::string_view kString = "string.";
    for (const auto& [name, value] : image.values) {
        // Only these values belong to the version resource; the "text." ones that LoadStringW
        // reads stay out.
        if (!name.starts_with(kString)) continue;
        // Texts end at their first zero; the rest would count as the next text.
        texts += ToUtf16(name.c_str() + kString.size()) + u'\0' + ToUtf16(value.c_str()) + u'\0';
    }
    // A name "Name" with the value "App" adds 5 + 4 characters with their zeros, which is 18
    // bytes.
    head.size = static_cast<DWORD>(sizeof(head) + texts.size() * sizeof(WCHAR));
    std::string block(reinterpret_cast<const char*>(&head), sizeof(head));
    return block.append(reinterpret_cast<const char*>(texts.data()), texts.size() * sizeof(WCHAR));
}

DWORD ReadVersionBlock(std::u16string_view file, std::string& block) {
    ImageFile image;
    // A file that isn't an image passes this test with image left as constructed, and the version
    // test below decides the answer.
    if (const DWORD error = LoadImageFile(file, image); error && error != kBadImage) return error;
    if (image.version.empty()) return ERROR_RESOURCE_TYPE_NOT_FOUND;
    block = MakeVersionBlock(image);
    return 0;
}

}  // namespace

DWORD GetFileVersionInfoSizeW(const WCHAR* file, DWORD* alwaysZero) {
    if (const DWORD error = Enter(__func__, View(file))) return Fail<DWORD>(error);
    if (alwaysZero) *alwaysZero = 0;
    // Builds the complete block just to measure it, so the size agrees with what
    // GetFileVersionInfoW produces as long as the file doesn't change.
    std::string block;
    if (const DWORD error = ReadVersionBlock(View(file), block)) return Fail<DWORD>(error);
    return static_cast<DWORD>(block.size());
}

BOOL GetFileVersionInfoW(const WCHAR* file, DWORD, DWORD size, void* data) {
    if (const DWORD error = Enter(__func__, View(file))) return Fail(error);
    std::string block;
    if (const DWORD error = ReadVersionBlock(View(file), block)) return Fail(error);
    if (size < block.size()) return Fail(ERROR_INSUFFICIENT_BUFFER);
    std::memcpy(data, block.data(), block.size());
    return TRUE;
}

// Answers point into the caller's block instead of a copy, so they last only as long as that
// block. The length is in bytes for the two fixed structures but in characters, final zero
// included, for a text.
BOOL VerQueryValueW(const void* data, const WCHAR* name, void** value, UINT* length) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    auto* head = static_cast<VersionBlock*>(const_cast<void*>(data));
    const std::u16string_view wanted = View(name);
    const auto answer = [&](void* found, std::size_t size) {
        *value = found;
        if (length) *length = static_cast<UINT>(size);
        return TRUE;
    };
    if (wanted == u"\\") return answer(&head->fixed, sizeof(head->fixed));
    if (EqualNoCase(wanted, u"\\VarFileInfo\\Translation"))
        return answer(head->translation, sizeof(head->translation));

    constexpr std::u16string_view kStrings = u"\\StringFileInfo\\";
    char translation[9];
    // Eight hex digits and the final zero fill the array. Language 1033 and code page 1200 give
    // "040904b0", the folder in which the strings have to be asked for.
    std::snprintf(translation, sizeof(translation), "%04x%04x", head->translation[0], head->translation[1]);
    const std::u16string prefix = std::u16string(kStrings) + ToUtf16(translation) + u"\\";
    // The size test also turns down a request that ends with the prefix and names no string.
    if (wanted.size() <= prefix.size() || !EqualNoCase(wanted.substr(0, prefix.size()), prefix))
        return Fail(ERROR_RESOURCE_TYPE_NOT_FOUND);
    auto* at = reinterpret_cast<WCHAR*>(head + 1);
    auto* const end = reinterpret_cast<WCHAR*>(reinterpret_cast<char*>(head) + head->size);
    // Walks the pairs that MakeVersionBlock wrote: entry is a name and text the value after its
    // zero. Each step skips both, so a value isn't mistaken for a name.
    while (at < end) {
        const std::u16string_view entry(at);
        WCHAR* const text = at + entry.size() + 1;
        const std::size_t size = std::u16string_view(text).size() + 1;
        if (EqualNoCase(entry, wanted.substr(prefix.size()))) return answer(text, size);
        at = text + size;
    }
    return Fail(ERROR_RESOURCE_TYPE_NOT_FOUND);
}

// --- Access for tests and the host --------------------------------------------------------------------

std::shared_ptr<ModuleStore> MakeModuleStore() {
    return std::make_shared<ModuleStore>();
}

Modules::Modules(std::shared_ptr<ModuleStore> store) : store_(std::move(store)) {}

// The completed name becomes the module's path as it stands. Such a module loads without a file,
// because it isn't tied to one.
void Modules::Add(std::u16string_view name, std::vector<Export> exports) {
    std::scoped_lock lock(store_->mutex);
    store_->AddModule(WithEnding(name), std::move(exports));
}

void Modules::AddForFile(std::u16string_view path, std::vector<Export> exports) {
    std::scoped_lock lock(store_->mutex);
    HMODULE handle = store_->Find(path);
    // A path that is already known keeps its handle and reference count and only gets the new
    // exports.
    if (handle == HMODULE{}) handle = store_->AddModule(WithEnding(path), {});
    Module& module = *store_->Find(handle);
    module.exports = std::move(exports);
    module.needsFile = true;
}

void Modules::RemoveExport(std::u16string_view name, std::string_view exportName) {
    std::scoped_lock lock(store_->mutex);
    // An unknown module gives a null pointer, and nothing happens. Afterwards GetProcAddress fails
    // for the removed name, as on a system that lacks the function.
    if (Module* module = store_->Find(store_->Find(name)))
        std::erase_if(module->exports, [&](const Export& entry) { return entry.name == exportName; });
}

void Modules::ReplaceExport(std::u16string_view name, const Export& other) {
    std::scoped_lock lock(store_->mutex);
    // Swaps the entry with the same name; if the module has none, the new export isn't added.
    if (Module* module = store_->Find(store_->Find(name)))
        std::ranges::replace(module->exports, other.name, other, &Export::name);
}

void Modules::SetLoaded(std::u16string_view name) {
    std::scoped_lock lock(store_->mutex);
    // Adds a reference without raising loads, so Loads() still counts only what the program loaded
    // itself.
    if (Module* module = store_->Find(store_->Find(name))) ++module->loaded;
}

int Modules::Loads(std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    const Module* module = store_->Find(store_->Find(name));
    return module ? module->loads : 0;
}

bool Modules::IsLoaded(std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    const Module* module = store_->Find(store_->Find(name));
    return module && module->loaded;
}

// Adds a new module and makes it self. The previous one stays in the store with its reference and
// can still be found by name.
void Modules::SetSelf(std::u16string_view path) {
    std::scoped_lock lock(store_->mutex);
    store_->self = store_->AddModule(std::u16string(path), {});
    store_->Find(store_->self)->loaded = 1;
}

}  // namespace winapi
