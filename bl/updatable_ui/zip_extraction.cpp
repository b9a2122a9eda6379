#include "zip_extraction.h"

#include <minizip/unzip.h>

#include <memory>

#include "tuva/exception.h"
#include "tuva/expect.h"
#include "tuva/outside_name.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace bl::updatable_ui {
namespace {

using namespace tuva::filesystem;
using tuva::Expect;
using tuva::IIO;
using tuva::InterfacePtr;
using tuva::string16_t;

IIO& Of(voidpf self) {
    return *static_cast<IIO*>(self);
}

zlib_filefunc64_def ReadingFrom(IIO* file) {
    return {
        .zopen64_file = [](voidpf self, const void*, int) { return self; },
        .zread_file = [](voidpf self, voidpf, void* to, uLong size) -> uLong {
            std::uint32_t read = 0;
            return Succeeded(Of(self).Read(to, static_cast<std::uint32_t>(size), read)) ? read : 0;
        },
        .zwrite_file = [](voidpf, voidpf, const void*, uLong) -> uLong { return 0; },
        .ztell64_file = [](voidpf self, voidpf) -> ZPOS64_T {
            std::uint64_t position = 0;
            return Succeeded(Of(self).Tell(position)) ? position : ~ZPOS64_T{0};
        },
        .zseek64_file = [](voidpf self, voidpf, ZPOS64_T offset, int origin) -> long {
            static_assert(ZLIB_FILEFUNC_SEEK_SET == int(tuva::SeekOrigin::Begin) &&
                          ZLIB_FILEFUNC_SEEK_CUR == int(tuva::SeekOrigin::Current) &&
                          ZLIB_FILEFUNC_SEEK_END == int(tuva::SeekOrigin::End));
            return Succeeded(Of(self).Seek(static_cast<tuva::SeekOrigin>(origin),
                                           static_cast<std::int64_t>(offset), nullptr))
                       ? 0
                       : -1;
        },
        .zclose_file = [](voidpf, voidpf) { return 0; },
        .zerror_file = [](voidpf, voidpf) { return 0; },
        .opaque = file,
    };
}

// The library doesn't recognize an empty archive, which begins with its end record.
bool HasNoEntries(IIO& file) {
    constexpr std::string_view kEmptyDirectory("PK\5\6\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20);
    char start[kEmptyDirectory.size()];
    std::uint32_t read = 0;
    return Succeeded(file.Read(start, sizeof(start), read)) &&
           std::string_view(start, read) == kEmptyDirectory;
}

class Unzipper {
public:
    explicit Unzipper(InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {}

    bool UnzipToFolder(std::u16string_view path, std::optional<std::u16string_view> destination) {
        TUVA_TRACE(tracer(), 700) << "UnzipToFolder started for '" << path << "' to '"
                                  << destination.value_or(u"") << "'";
        InterfacePtr<IIO> file;
        std::unique_ptr<void, int (*)(unzFile)> unzipFile(nullptr, &unzClose);
        if (Succeeded(File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file))) {
            if (HasNoEntries(*file)) return true;
            zlib_filefunc64_def functions = ReadingFrom(file.get());
            unzipFile.reset(unzOpen2_64("", &functions));
        }
        if (!Expect(tracer(), unzipFile != nullptr, "unzipFile.IsValid()")) return false;

        int position = unzGoToFirstFile(unzipFile.get());
        for (; position == UNZ_OK; position = unzGoToNextFile(unzipFile.get()))
            if (!UnzipCurrentFile(unzipFile.get(), destination)) return false;
        return position == UNZ_END_OF_LIST_OF_FILE;
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    bool UnzipCurrentFile(unzFile unzipFile, std::optional<std::u16string_view> destination) {
        unz_file_info64 info;
        string16_t name;
        if (!TUVA_EXPECT(tracer(), (0) == unzOpenCurrentFile(unzipFile)) || !ReadName(unzipFile, info, name))
            return false;
        if (!destination) {
            TUVA_TRACE(tracer(), 700) << "UnzipCurrentFileToMemory for file '" << name << "'";
            if (!TUVA_EXPECT(tracer(), (0) == UnzipCurrentFileToMemory(unzipFile))) return false;
        } else {
            if (!TUVA_EXPECT(tracer(), StaysBelow(name))) return false;
            PrependFolder(name, *destination);
            if (!TUVA_EXPECT(tracer(), (0) == UnzipCurrentFileToDisk(unzipFile, name))) return false;
        }
        // The library checks the checksum only when it closes an entry, and only if the size was right.
        return TUVA_EXPECT(tracer(), unztell64(unzipFile) == info.uncompressed_size) &&
               TUVA_EXPECT(tracer(), (0) == unzCloseCurrentFile(unzipFile));
    }

    bool ReadName(unzFile unzipFile, unz_file_info64& info, string16_t& name) {
        if (!TUVA_EXPECT(tracer(), (0) == unzGetCurrentFileInfo64(unzipFile, &info, nullptr, 0, nullptr, 0,
                                                                  nullptr, 0)))
            return false;
        std::string narrow(info.size_filename + 1, '\0');
        return TUVA_EXPECT(tracer(), (0) == unzGetCurrentFileInfo64(unzipFile, &info, narrow.data(),
                                                                    narrow.size(), nullptr, 0, nullptr, 0)) &&
               Succeeded(TUVA_TRY(tracer(), tuva::text::Utf8ToUtf16(narrow.c_str(), name)));
    }

    int UnzipCurrentFileToDisk(unzFile unzipFile, const string16_t& path) {
        TUVA_TRACE(tracer(), 700) << "UnzipCurrentFileToDisk for '" << path << "'";
        if (Failed(TUVA_TRY(tracer(), CreateDirectories(GetParentPath(path))))) return UNZ_INTERNALERROR;
        if (EndsWithSeparator(path)) {
            TUVA_TRACE(tracer(), 700) << "Skip directory inside archive";
            return UNZ_OK;
        }
        InterfacePtr<IIO> file;
        if (Failed(TUVA_TRY(tracer(), File::Open(path, kWrite, Disposition::CreateNew, file))))
            return UNZ_INTERNALERROR;
        return ReadThrough(unzipFile, [&](const char* bytes, std::uint32_t size) {
            std::uint32_t written = 0;
            return Succeeded(TUVA_TRY(tracer(), file->Write(bytes, size, written))) &&
                   TUVA_EXPECT(tracer(), written == size);
        });
    }

    static int UnzipCurrentFileToMemory(unzFile unzipFile) {
        return ReadThrough(unzipFile, [](const char*, std::uint32_t) { return true; });
    }

    template <class Take>
    static int ReadThrough(unzFile unzipFile, Take take) {
        char buffer[4096];
        for (;;) {
            const int read = unzReadCurrentFile(unzipFile, buffer, sizeof(buffer));
            if (read < 1) return read;
            if (!take(buffer, static_cast<std::uint32_t>(read))) return UNZ_INTERNALERROR;
        }
    }

    const InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

bool UnzipToFolder(tuva::ITracer* tracer, std::u16string_view archive,
                   std::optional<std::u16string_view> destination) {
    return Unzipper(tuva::MakePrefixedTracer(InterfacePtr(tracer), "unzipper"))
        .UnzipToFolder(archive, destination);
}

}  // namespace bl::updatable_ui
