/*
 * Reads cabinets through libmspack behind the FDI functions, and writes them on its own. FDICreate
 * keeps the caller's functions in a Reader behind a handle; FDICopy finds it again and runs a
 * Copy, which walks the files, asks the notify function about them and extracts through System,
 * the bridge from the library's I/O and memory calls to the caller's functions. Library errors
 * become FDI codes and land in the error record given to FDICreate. MakeCabinet needs no handle
 * and builds a whole cabinet in memory.
 */
#include "winapi/cabinet.h"

#include <mspack.h>
#include <zlib.h>

#include <cstring>
#include <stdexcept>
#include <utility>

#include "kernel.h"
#include "winapi/files.h"
#include "winapi/machine/cabinet.h"

namespace winapi {
namespace {

struct Reader final : Object {
    std::string Describe() const override { return "Cabinet reader"; }

    PFNALLOC alloc;
    PFNFREE free;
    PFNOPEN open;
    PFNREAD read;
    PFNWRITE write;
    PFNCLOSE close;
    PFNSEEK seek;
    // The caller's record. FDICopy writes to it after FDICreate has returned, so it must live as
    // long as the handle is in use.
    ERF* error;
};

// The library doesn't say for which reader it frees memory.
thread_local const Reader* allocating = nullptr;

// Names the reader whose functions serve the library's allocations on this thread. Scopes have to
// end in reverse order on the thread that began them, or a stale reader stays current.
class Allocating {
public:
    explicit Allocating(const Reader& reader) : outer_(std::exchange(allocating, &reader)) {}
    ~Allocating() { allocating = outer_; }

private:
    const Reader* const outer_;  // a callback may read another cabinet
};

void IgnoreMessage(mspack_file*, const char*, ...) {}

// Lets the library read and write through the caller's functions.
class System : public mspack_system {
public:
    // Clearing the base leaves null_ptr null, which the library checks. The lambdas capture
    // nothing, so that they convert to C function pointers.
    explicit System(const Reader& reader) : mspack_system{}, reader_(reader) {
        open = [](mspack_system* self, const char* name, int mode) {
            return static_cast<System*>(self)->Open(name, mode == MSPACK_SYS_OPEN_READ);
        };
        close = [](mspack_file* file) {
            // A target belongs to the caller, so closing it here drops just the wrapper; CopyFile
            // still needs the handle afterwards.
            if (Of(file).isCabinet) Of(file).reader.close(Of(file).handle);
            delete &Of(file);
        };
        read = [](mspack_file* file, void* buffer, int bytes) {
            return static_cast<int>(Of(file).reader.read(Of(file).handle, buffer, static_cast<UINT>(bytes)));
        };
        write = [](mspack_file* file, void* buffer, int bytes) {
            return static_cast<int>(Of(file).reader.write(Of(file).handle, buffer, static_cast<UINT>(bytes)));
        };
        seek = [](mspack_file* file, off_t offset, int origin) {
            // The caller's function returns the new position, while the library wants 0 or -1.
            // Both number the origins 0, 1 and 2 for start, current and end.
            return Of(file).reader.seek(Of(file).handle, static_cast<LONG>(offset), origin) < 0 ? -1 : 0;
        };
        tell = [](mspack_file* file) {
            return static_cast<off_t>(Of(file).reader.seek(Of(file).handle, 0, FILE_CURRENT));
        };
        message = &IgnoreMessage;
        alloc = [](mspack_system*, std::size_t bytes) {
            return allocating->alloc(static_cast<ULONG>(bytes));
        };
        free = [](void* memory) {
            if (memory) allocating->free(memory);
        };
        copy = [](void* from, void* to, std::size_t bytes) { std::memcpy(to, from, bytes); };
    }

    // The library writes to this handle, whatever file it opens.
    void SetTarget(INT_PTR target) { target_ = target; }

private:
    struct File {
        const Reader& reader;
        INT_PTR handle;
        bool isCabinet;
    };
    static File& Of(mspack_file* file) { return *reinterpret_cast<File*>(file); }

    mspack_file* Open(const char* name, bool isCabinet) {
        const INT_PTR handle = isCabinet ? reader_.open(name, 0, 0) : target_;
        // Null makes the library report MSPACK_ERR_OPEN, both for a cabinet that won't open and
        // for a target set to -1, which IsPartial relies on.
        return handle == -1 ? nullptr : reinterpret_cast<mspack_file*>(new File{reader_, handle, isCabinet});
    }

    const Reader& reader_;
    INT_PTR target_ = -1;
};

FDIERROR ErrorOf(int libraryError) {
    switch (libraryError) {
        case MSPACK_ERR_OK:
            return FDIERROR_NONE;
        case MSPACK_ERR_OPEN:
            return FDIERROR_CABINET_NOT_FOUND;
        case MSPACK_ERR_SIGNATURE:
            return FDIERROR_NOT_A_CABINET;
        case MSPACK_ERR_NOMEMORY:
            return FDIERROR_ALLOC_FAIL;
        case MSPACK_ERR_WRITE:
            return FDIERROR_TARGET_FILE;
        case MSPACK_ERR_DECRUNCH:
            return FDIERROR_MDI_FAIL;
        default:
            return FDIERROR_CORRUPT_CABINET;
    }
}

// Needed because the library accepts any version.
FDIERROR CheckHead(const Reader& reader, const char* cabinet) {
    constexpr std::size_t kMinor = 24, kMajor = 25;
    const INT_PTR file = reader.open(cabinet, 0, 0);
    if (file == -1) return FDIERROR_CABINET_NOT_FOUND;
    char head[kMajor + 1] = {};
    const UINT read = reader.read(file, head, sizeof(head));
    reader.close(file);
    if (read != sizeof(head) || !std::string_view(head, sizeof(head)).starts_with("MSCF"))
        return FDIERROR_NOT_A_CABINET;
    // The minor version comes first in the header, so version 1.3 is stored as the bytes 3 and 1,
    // just as MakeCabinet writes them.
    return head[kMajor] == 1 && head[kMinor] == 3 ? FDIERROR_NONE : FDIERROR_UNKNOWN_CABINET_VERSION;
}

// Extracts the files of one cabinet.
class Copy {
public:
    Copy(const Reader& reader, PFNFDINOTIFY notify, void* user)
        : reader_(reader), notify_(notify), user_(user) {}

    FDIERROR Run(const char* name) {
        if (const FDIERROR error = CheckHead(reader_, name)) return error;
        if (!library_) return FDIERROR_ALLOC_FAIL;
        const auto close = [this](mscabd_cabinet* cabinet) { library_->close(library_.get(), cabinet); };
        const std::unique_ptr<mscabd_cabinet, decltype(close)> cabinet(library_->open(library_.get(), name),
                                                                       close);
        if (!cabinet) return ErrorOf(library_->last_error(library_.get()));

        FDINOTIFICATION about{.psz1 = cabinet->nextname, .pv = user_};
        if (notify_(fdintCABINET_INFO, &about) == -1) return FDIERROR_USER_ABORT;
        for (mscabd_file* file = cabinet->files; file; file = file->next)
            if (const FDIERROR error = CopyFile(*cabinet, *file)) return error;
        return FDIERROR_NONE;
    }

private:
    struct Destroy {
        void operator()(mscab_decompressor* library) const { mspack_destroy_cab_decompressor(library); }
    };

    // Offers one file to the caller: the answer -1 stops the copy, 0 skips the file, and anything
    // else is the handle to write to.
    FDIERROR CopyFile(const mscabd_cabinet& cabinet, mscabd_file& file) {
        FDINOTIFICATION about{static_cast<LONG>(file.length), file.filename, user_, 0};
        if (IsPartial(cabinet, file))
            return notify_(fdintPARTIAL_FILE, &about) == -1 ? FDIERROR_USER_ABORT : FDIERROR_NONE;
        about.hf = notify_(fdintCOPY_FILE, &about);
        if (about.hf == -1) return FDIERROR_USER_ABORT;
        if (about.hf == 0) return FDIERROR_NONE;

        if (const FDIERROR error = Extract(file, about.hf)) {
            reader_.close(about.hf);
            // The data may go on in the next cabinet if the file's folder is the last one here.
            // The caller hears of that cabinet and may abort; otherwise the extraction error
            // stands.
            const bool goesOn = cabinet.nextname && file.folder && !file.folder->next;
            FDINOTIFICATION next{.psz1 = cabinet.nextname, .pv = user_};
            return goesOn && notify_(fdintNEXT_CABINET, &next) == -1 ? FDIERROR_USER_ABORT : error;
        }
        // The target is still open, because this notification leaves it to the caller to close.
        // Any answer but TRUE ends the copy.
        return notify_(fdintCLOSE_FILE_INFO, &about) == TRUE ? FDIERROR_NONE : FDIERROR_USER_ABORT;
    }

    // The library rejects files that need an earlier cabinet before it opens a target, so none is needed.
    bool IsPartial(const mscabd_cabinet& cabinet, mscabd_file& file) {
        // Just the first folder can continue from an earlier cabinet. A complete file gets as far
        // as opening the target -1, which yields FDIERROR_CABINET_NOT_FOUND instead of
        // FDIERROR_MDI_FAIL, so it counts as whole and nothing is written.
        return cabinet.prevname && file.folder == cabinet.folders && Extract(file, -1) == FDIERROR_MDI_FAIL;
    }

    FDIERROR Extract(mscabd_file& file, INT_PTR target) {
        if (file.folder && MSCABD_COMP_METHOD(file.folder->comp_type) > MSCAB_COMP_LZX)
            return FDIERROR_BAD_COMPR_TYPE;
        system_.SetTarget(target);
        return ErrorOf(library_->extract(library_.get(), &file, ""));
    }

    const Reader& reader_;
    const PFNFDINOTIFY notify_;
    void* const user_;
    // Members are created in this order and destroyed in reverse. The decompressor allocates while
    // it's made and frees while it's destroyed, so the reader must become current before it and
    // stay so until after it. It also keeps a pointer to system_.
    const Allocating allocating_{reader_};
    System system_{reader_};
    const std::unique_ptr<mscab_decompressor, Destroy> library_{mspack_create_cab_decompressor(&system_)};
};

}  // namespace

HFDI FDICreate(PFNALLOC alloc, PFNFREE free, PFNOPEN open, PFNREAD read, PFNWRITE write, PFNCLOSE close,
               PFNSEEK seek, int, ERF* error) {
    *error = {};
    if (const DWORD refused = Enter(__func__)) {
        *error = {static_cast<int>(refused), 0, TRUE};
        return {};
    }
    auto reader = std::make_shared<Reader>();
    reader->alloc = alloc;
    reader->free = free;
    reader->open = open;
    reader->read = read;
    reader->write = write;
    reader->close = close;
    reader->seek = seek;
    reader->error = error;
    return Parts().handles.Add<HFDI>(std::move(reader), 0, __func__);
}

BOOL FDICopy(HFDI handle, const char* cabinet, const char* folder, int, PFNFDINOTIFY notify, void*,
             void* user) {
    // A refusal waits until the reader is found, because it has to be written to that reader's
    // error record.
    const DWORD refused = Enter(__func__);
    const auto reader = Parts().handles.Find<Reader>(handle);
    if (!reader) return Fail(ERROR_INVALID_HANDLE);
    const std::string name = std::string(folder) + cabinet;
    const int error =
        refused ? static_cast<int>(refused) : Copy(*reader.object, notify, user).Run(name.c_str());
    *reader->error = {error, 0, error != 0};
    return error == 0;
}

BOOL FDIDestroy(HFDI reader) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Reader>(reader);
}

std::vector<Export> CabinetExports() {
    return {{"#20", &FDICopy}, {"#22", &FDICreate}, {"#23", &FDIDestroy}};
}

// --- Writing cabinets ---------------------------------------------------------------------------------

namespace {

// The counts of files and blocks are 16-bit fields, so the content can reach 65535 blocks of 32768
// bytes, or 2147450880 bytes.
constexpr std::size_t kBlockSize = 0x8000, kMostFiles = 0xFFFF, kMostBytes = 0xFFFF * kBlockSize;
constexpr std::size_t kHeadSize = 36, kFolderSize = 8;

std::string Number(std::size_t number, int bytes) {
    std::string little;
    for (; bytes > 0; --bytes, number >>= 8) little += static_cast<char>(number);
    return little;
}
std::string U16(std::size_t number) {
    return Number(number, 2);
}
std::string U32(std::size_t number) {
    return Number(number, 4);
}

// XORs four bytes at a time as little-endian numbers, and the rest as a big-endian one.
std::uint32_t Checksum(std::string_view data, std::uint32_t sum) {
    const auto byte = [&](std::size_t at) { return std::uint32_t{static_cast<BYTE>(data[at])}; };
    for (; data.size() >= 4; data.remove_prefix(4))
        sum ^= byte(0) | byte(1) << 8 | byte(2) << 16 | byte(3) << 24;
    std::uint32_t rest = 0;
    // Three left bytes 1, 2 and 3 give 0x010203; with none left, the sum stays as it is.
    for (std::size_t at = 0; at < data.size(); ++at) rest = rest << 8 | byte(at);
    return sum ^ rest;
}

std::string MsZip(std::string_view block) {
    z_stream stream{};
    // Negative window bits select raw deflate without zlib's header and trailer, since an MSZIP
    // block has just its CK mark.
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, -MAX_WBITS, MAX_MEM_LEVEL,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    // deflateBound allows for the worst case, so that the single deflate call below can finish.
    std::string packed(2 + deflateBound(&stream, block.size()), '\0');
    packed.replace(0, 2, "CK");
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(block.data()));
    stream.avail_in = static_cast<uInt>(block.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data()) + 2;
    stream.avail_out = static_cast<uInt>(packed.size() - 2);
    deflate(&stream, Z_FINISH);
    packed.resize(2 + stream.total_out);
    deflateEnd(&stream);
    return packed;
}

}  // namespace

std::string MakeCabinet(std::span<const CabinetFile> files, CabinetCompression compression) {
    // An MS-DOS date packs years since 1980, month and day: 0 << 9 | 1 << 5 | 1 is 0x21, January
    // 1, 1980.
    constexpr std::size_t kFirstDay = 0x21, kUtf8Name = 0x80;
    std::string list, content;
    for (const CabinetFile& file : files) {
        // Offsets count within the joined, uncompressed content: files of 10 and 5 bytes start at
        // 0 and 10.
        list +=
            U32(file.bytes.size()) + U32(content.size()) + U16(0) + U16(kFirstDay) + U16(0) + U16(kUtf8Name);
        list.append(file.name.c_str(), file.name.size() + 1);
        content += file.bytes;
    }
    if (files.size() > kMostFiles || content.size() > kMostBytes)
        throw std::length_error("a cabinet is full");

    std::string data;
    std::size_t blocks = 0;
    // For 70000 bytes this makes blocks of 32768, 32768 and 4464; empty content makes none.
    for (std::size_t at = 0; at < content.size(); at += kBlockSize, ++blocks) {
        const auto block = std::string_view(content).substr(at, kBlockSize);
        const std::string packed =
            compression == CabinetCompression::MsZip ? MsZip(block) : std::string(block);
        // The checksum covers the packed data first and goes on over these sizes.
        const std::string sizes = U16(packed.size()) + U16(block.size());
        data += U32(Checksum(sizes, Checksum(packed, 0))) + sizes + packed;
    }
    // The list starts at 36 + 8 = 44, right after the header and the single folder record.
    const std::size_t filesAt = kHeadSize + kFolderSize, dataAt = filesAt + list.size();
    return "MSCF" + U32(0) + U32(dataAt + data.size()) + U32(0) + U32(filesAt) + U32(0) + "\3\1" + U16(1) +
           U16(files.size()) + U16(0) + U16(0) + U16(0) + U32(dataAt) + U16(blocks) +
           U16(compression == CabinetCompression::MsZip) + list + data;
}

}  // namespace winapi
