#include "bl/cabinet/cab_extractor.h"

#include "tuva/exception.h"
#include "tuva/outside_name.h"
#include "tuva/text.h"
#include "tuva/trace.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/library.h"
#include "winapi/base.h"
#include "winapi/cabinet.h"

namespace bl::cabinet {
namespace {

namespace fs = tuva::filesystem;

using tuva::windows::Handle;
using winapi::DWORD;
using winapi::INT_PTR;
using winapi::LONG;
using winapi::UINT;

constexpr std::size_t kFirstCapacity = 40960;
constexpr DWORD kOutOfMemory = 14;
constexpr DWORD kFolderFailed = 0x20000000;  // added to the error if a folder can't be created
constexpr DWORD kUnspecified = 0x80004005;

CabinetError NativeError(DWORD error) {
    return {.nativeError = static_cast<std::int32_t>(error), .hasError = true};
}
CabinetError LibraryError(const winapi::ERF& error) {
    return {0, error.erfOper, error.erfType, error.fError, true};
}

// --- Streams that the library reads and writes. All functions return 0 or a Windows error.

struct CabStream {
    virtual ~CabStream() = default;
    virtual DWORD Read(void*, DWORD, DWORD&) { return winapi::ERROR_NOT_SUPPORTED; }
    virtual DWORD Write(const void*, DWORD, DWORD&) { return winapi::ERROR_NOT_SUPPORTED; }
    virtual DWORD Seek(LONG, DWORD, LONG&) { return winapi::ERROR_NOT_SUPPORTED; }
};
using StreamPtr = std::unique_ptr<CabStream>;

class CabDiskFile final : public CabStream {
public:
    explicit CabDiskFile(Handle file) : file_(std::move(file)) {}

    DWORD Read(void* buffer, DWORD count, DWORD& done) override {
        return winapi::ReadFile(file_.get(), buffer, count, &done, nullptr) ? 0 : winapi::GetLastError();
    }
    DWORD Write(const void* buffer, DWORD count, DWORD& done) override {
        return winapi::WriteFile(file_.get(), buffer, count, &done, nullptr) ? 0 : winapi::GetLastError();
    }
    DWORD Seek(LONG offset, DWORD origin, LONG& position) override {
        position = static_cast<LONG>(winapi::SetFilePointer(file_.get(), offset, nullptr, origin));
        return position == -1 ? winapi::GetLastError() : 0;
    }

private:
    const Handle file_;
};

class CabMemorySource final : public CabStream {
public:
    explicit CabMemorySource(std::string_view bytes) : bytes_(bytes) {}

    DWORD Read(void* buffer, DWORD count, DWORD& done) override {
        done = static_cast<DWORD>(bytes_.copy(static_cast<char*>(buffer), count, at_));
        at_ += done;
        return 0;
    }
    DWORD Seek(LONG offset, DWORD origin, LONG& position) override {
        const std::size_t starts[] = {0, at_, bytes_.size()};
        const std::int64_t wanted = static_cast<std::int64_t>(starts[origin]) + offset;
        if (wanted < 0) return winapi::ERROR_NEGATIVE_SEEK;
        if (wanted > static_cast<std::int64_t>(bytes_.size())) return winapi::ERROR_INVALID_PARAMETER;
        at_ = static_cast<std::size_t>(wanted);
        position = static_cast<LONG>(wanted);
        return 0;
    }

private:
    const std::string_view bytes_;
    std::size_t at_ = 0;
};

class CabMemoryFile final : public CabStream {
public:
    explicit CabMemoryFile(tuva::vector_t<std::uint8_t>& bytes) : bytes_(bytes) {
        bytes_.reserve(kFirstCapacity);
    }
    ~CabMemoryFile() override { bytes_.shrink_to_fit(); }

    DWORD Write(const void* buffer, DWORD count, DWORD& done) override try {
        const auto* const bytes = static_cast<const std::uint8_t*>(buffer);
        bytes_.insert(bytes_.end(), bytes, bytes + count);
        done = count;
        return 0;
    } catch (const std::exception&) {
        return kOutOfMemory;
    }

private:
    tuva::vector_t<std::uint8_t>& bytes_;
};

// --- Files in the destination folder

// Removes the root of a path: "\\?\", "\\server", "C:", and separators at the beginning.
std::u16string_view WithoutRoot(std::u16string_view name) {
    if (name.starts_with(u"\\\\?\\") || name.starts_with(u"\\\\.\\") || name.starts_with(u"\\??\\")) {
        name.remove_prefix(4);
    } else if (name.size() >= 2 && fs::IsPathSeparator(name[0]) && fs::IsPathSeparator(name[1])) {
        name.remove_prefix(std::min(name.find_first_of(u"\\/", 2), name.size()));
    }
    if (name.size() >= 2 && name[1] == u':') name.remove_prefix(2);
    return name.substr(std::min(name.find_first_not_of(u"\\/"), name.size()));
}

DWORD CreateFile(const tuva::string16_t& path, Handle& file) {
    file = Handle(winapi::CreateFileW(path.c_str(), winapi::GENERIC_WRITE, winapi::FILE_SHARE_READ, nullptr,
                                      winapi::CREATE_ALWAYS, winapi::FILE_ATTRIBUTE_NORMAL, {}));
    return file ? 0 : winapi::GetLastError();
}

// Moves an open file aside until the next reboot, which deletes it, and creates a new one.
DWORD ReplaceOpenFile(const tuva::string16_t& path, const tuva::string16_t& folder, Handle& file) {
    winapi::WCHAR aside[260];
    if (!winapi::GetTempFileNameW(folder.c_str(), u"", 0, aside)) return winapi::GetLastError();
    if (!winapi::MoveFileExW(path.c_str(), aside, winapi::MOVEFILE_REPLACE_EXISTING)) {
        const DWORD error = winapi::GetLastError();
        winapi::DeleteFileW(aside);
        return error;
    }
    const DWORD error = CreateFile(path, file);
    if (error) {
        winapi::MoveFileExW(aside, path.c_str(), 0);
    } else {
        winapi::MoveFileExW(aside, nullptr, winapi::MOVEFILE_DELAY_UNTIL_REBOOT);
    }
    return error;
}

DWORD CreateWithFolders(const tuva::string16_t& path, Handle& file) {
    const tuva::string16_t folder = fs::GetParentPath(path);
    if (const tuva::result_t result = fs::CreateDirectories(folder); Failed(result))
        return Code(result) | kFolderFailed;
    const DWORD error = CreateFile(path, file);
    return error == winapi::ERROR_SHARING_VIOLATION ? ReplaceOpenFile(path, folder, file) : error;
}

// --- A run of the library

struct Run {
    std::function<StreamPtr()> openCabinet;
    // Returns what the library expects: 0 skips the file, -1 ends the run, and anything else is the open
    // target.
    std::function<INT_PTR(std::u16string_view name, std::int64_t size)> takeFile;
    CabinetError error;  // from a callback
    std::exception_ptr thrown;
};

// Most of the library's callbacks get no context, but all run on the thread that called the library.
thread_local Run* currentRun = nullptr;

class CurrentRun {
public:
    explicit CurrentRun(Run& run) : outer_(std::exchange(currentRun, &run)) {}
    ~CurrentRun() { currentRun = outer_; }

private:
    Run* const outer_;  // a filter may read another cabinet
};

// The library is written in C, so exceptions are kept until it has returned.
template <class Result, class Function>
Result Keep(Function function) {
    try {
        return static_cast<Result>(function());
    } catch (...) {
        currentRun->thrown = std::current_exception();
        return static_cast<Result>(-1);
    }
}

CabStream& StreamOf(INT_PTR handle) {
    return *reinterpret_cast<CabStream*>(handle);
}
INT_PTR HandleOf(StreamPtr stream) {
    return stream ? reinterpret_cast<INT_PTR>(stream.release()) : -1;
}

void* Allocate(winapi::ULONG bytes) {
    return std::malloc(bytes);
}
INT_PTR Open(const char*, int, int) {
    return Keep<INT_PTR>([] { return HandleOf(currentRun->openCabinet()); });
}
UINT Read(INT_PTR file, void* buffer, UINT count) {
    return Keep<UINT>([&] {
        DWORD done = 0;
        return StreamOf(file).Read(buffer, count, done) ? DWORD(-1) : done;
    });
}
UINT Write(INT_PTR file, const void* buffer, UINT count) {
    return Keep<UINT>([&] {
        DWORD done = 0;
        const DWORD error = StreamOf(file).Write(buffer, count, done);
        if (error) currentRun->error = NativeError(error);
        return error ? DWORD(-1) : done;
    });
}
LONG Seek(INT_PTR file, LONG distance, int origin) {
    return Keep<LONG>([&] {
        LONG position = 0;
        return StreamOf(file).Seek(distance, static_cast<DWORD>(origin), position) ? -1 : position;
    });
}
int Close(INT_PTR file) {
    delete &StreamOf(file);
    return 0;
}

INT_PTR TakeFile(const winapi::FDINOTIFICATION& file) {
    tuva::string16_t name;
    if (Failed(tuva::text::Utf8ToUtf16(file.psz1, name))) throw std::runtime_error("bad conversion");
    return currentRun->takeFile(name, static_cast<DWORD>(file.cb));
}

INT_PTR Notify(winapi::FDINOTIFICATIONTYPE type, winapi::FDINOTIFICATION* about) {
    switch (type) {
        case winapi::fdintCOPY_FILE:
            return Keep<INT_PTR>([&] { return TakeFile(*about); });
        case winapi::fdintCLOSE_FILE_INFO:
            Close(about->hf);
            return winapi::TRUE;
        case winapi::fdintNEXT_CABINET:
            return -1;
        default:
            return 0;
    }
}

decltype(Run::takeFile) Into(std::u16string_view folder, const CabFileFilter& filter) {
    return [folder, &filter](std::u16string_view name, std::int64_t size) -> INT_PTR {
        if (filter && !filter(name, size)) return 0;
        const std::u16string_view inner = WithoutRoot(name);
        const tuva::string16_t path = fs::JoinPath(folder, inner);
        Handle file;
        const DWORD error =
            fs::StaysBelow(inner) ? CreateWithFolders(path, file) : winapi::ERROR_INVALID_NAME;
        if (error) return currentRun->error = NativeError(error), -1;
        return HandleOf(std::make_unique<CabDiskFile>(std::move(file)));
    };
}

// --- Operations

class Extractor final : public CabExtractor {
public:
    Extractor() {
        tuva::Check(tuva::windows::LoadModule(u"cabinet.dll", module_));
        Bind(20, copy_);
        Bind(22, create_);
        Bind(23, destroy_);
    }

    CabinetError ExtractFromMemory(std::string_view cabinet, std::u16string_view folder,
                                   const CabFileFilter& filter) override {
        return Execute(u"memory", {.openCabinet = [&] { return std::make_unique<CabMemorySource>(cabinet); },
                                   .takeFile = Into(folder, filter)});
    }

    CabinetError ExtractToFolder(std::u16string_view cabPath, std::u16string_view folder,
                                 const CabFileFilter& filter) override {
        return ReadCabinet(cabPath, Into(folder, filter));
    }

    CabinetError ExtractToMemory(std::u16string_view cabPath, std::vector<CabFileEntry>& files,
                                 const CabFileFilter& filter) override {
        std::vector<CabFileEntry> extracted;
        const CabinetError error =
            ReadCabinet(cabPath, [&](std::u16string_view name, std::int64_t size) -> INT_PTR {
                if (filter && !filter(name, size)) return 0;
                extracted.push_back({tuva::string16_t(name), {}});
                return HandleOf(std::make_unique<CabMemoryFile>(extracted.back().data));
            });
        if (!error.hasError) files = std::move(extracted);
        return error;
    }

    CabinetError EnumerateFiles(std::u16string_view cabPath, const CabFileFilter& visitor) override {
        return ReadCabinet(cabPath, [&](std::u16string_view name, std::int64_t size) {
            return visitor(name, size) ? 0 : -1;
        });
    }

private:
    template <class Function>
    void Bind(std::uintptr_t ordinal, Function*& function) {
        const auto* const name = reinterpret_cast<const char*>(ordinal);
        tuva::Check(tuva::windows::GetModuleSymbol(module_.get(), name, function));
    }

    CabinetError ReadCabinet(std::u16string_view path, decltype(Run::takeFile) takeFile) {
        const tuva::string16_t name(path);
        if (winapi::GetFileAttributesW(name.c_str()) == winapi::INVALID_FILE_ATTRIBUTES)
            return NativeError(winapi::ERROR_FILE_NOT_FOUND);
        const auto open = [&]() -> StreamPtr {
            Handle file(winapi::CreateFileW(name.c_str(), winapi::GENERIC_READ, winapi::FILE_SHARE_READ,
                                            nullptr, winapi::OPEN_EXISTING, winapi::FILE_ATTRIBUTE_NORMAL,
                                            {}));
            return file ? std::make_unique<CabDiskFile>(std::move(file)) : nullptr;
        };
        return Execute(path, {.openCabinet = open, .takeFile = std::move(takeFile)});
    }

    CabinetError Execute(std::u16string_view source, Run run) try {
        const CurrentRun current(run);
        winapi::ERF error{};
        const winapi::HFDI reader =
            create_(&Allocate, &std::free, &Open, &Read, &Write, &Close, &Seek, -1, &error);
        if (reader == winapi::HFDI{}) return LibraryError(error);
        const bool copied = copy_(reader, "", "", 0, &Notify, nullptr, nullptr);
        destroy_(reader);
        if (run.thrown) std::rethrow_exception(run.thrown);
        if (run.error.hasError) return run.error;
        return copied ? CabinetError() : LibraryError(error);
    } catch (const std::exception& exception) {
        TUVA_TRACE(tuva::ModuleTracer(), 300)
            << "Extraction failed from " << source << ", err: " << exception.what();
        return NativeError(kUnspecified);
    } catch (...) {
        return NativeError(kUnspecified);
    }

    tuva::windows::Module module_;
    decltype(&winapi::FDICopy) copy_ = nullptr;
    decltype(&winapi::FDICreate) create_ = nullptr;
    decltype(&winapi::FDIDestroy) destroy_ = nullptr;
};

constexpr std::string_view kLibraryTexts[] = {
    "No error",
    "Cabinet not found",
    "Not a cabinet",
    "Unknown cabinet version",
    "Corrupt cabinet",
    "Memory allocation failed",
    "Unknown compression type",
    "Failure decompressing data",
    "Failure writing to target file",
    "Cabinets in set have different RESERVE sizes",
    "Cabinet returned on fdintNEXT_CABINET is incorrect",
    "Aborted",
};

}  // namespace

std::unique_ptr<CabExtractor> CreateCabExtractor() try { return std::make_unique<Extractor>(); } catch (...) {
    return nullptr;
}

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const CabinetError& error) {
    if (!error.hasError) return out << "No cabinet error found";
    const auto code = static_cast<std::size_t>(error.fdiError);
    return out << "Cabinet error - native code: " << error.nativeError << ", FDI code: " << error.fdiError
               << "(" << (code < std::size(kLibraryTexts) ? kLibraryTexts[code] : "Unknown error") << ")";
}

}  // namespace bl::cabinet
