#include "zip_writer.h"

#include <minizip/zip.h>

#include "report_folders.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/without_links.h"
#include "winapi/dos_time.h"
#include "winapi/time.h"

namespace bl::error_reports {
namespace {

using tuva::string16_t;
using tuva::windows::Handle;

constexpr int kCompressionLevel = 1;
constexpr int kMemoryLevel = 8;
constexpr uLong kUtf8Names = 0x800;
constexpr std::uint64_t kZip64From = 0xFFFFFFFF;

// Replaces unpaired surrogates with U+FFFD.
std::string ToUtf8(std::u16string_view name) {
    std::string text;
    char bytes[4];
    for (tuva::text::Utf16CharConverter rest(name); !rest.AtEnd();)
        text.append(bytes, tuva::text::EncodeUtf8(rest.Decode(), bytes));
    return text;
}

// Returns 0 if the format can't express the time.
uLong ToDosDate(const winapi::FILETIME& utc) {
    winapi::FILETIME local;
    winapi::WORD date, time;
    if (!winapi::FileTimeToLocalFileTime(&utc, &local) ||
        !winapi::FileTimeToDosDateTime(&local, &date, &time))
        return 0;
    return uLong{date} << 16 | time;
}

std::u16string_view EntryName(std::u16string_view path, std::u16string_view chosen) {
    if (chosen.empty()) chosen = tuva::filesystem::GetFileName(path);
    return chosen.empty() ? path : chosen;
}

}  // namespace

// The archive's file, as the library uses it. The library ignores some failed writes and leaks memory after
// others, so this class hides failures and sets `failed`.
class ZipWriter::Output {
public:
    Output(const string16_t& path, bool create, std::uint32_t accessToNew)
        : isNew(create),
          file(winapi::CreateFileW(
              path.c_str(),
              winapi::GENERIC_READ | winapi::GENERIC_WRITE | (create ? winapi::DELETE | accessToNew : 0), 0,
              nullptr, create ? winapi::CREATE_NEW : winapi::OPEN_EXISTING,
              create ? winapi::FILE_FLAG_OPEN_REPARSE_POINT : 0, {})) {}

    zlib_filefunc64_def Functions() {
        return {
            .zopen64_file = [](voidpf self, const void*, int) { return self; },
            .zread_file = [](voidpf self, voidpf, void* to, uLong size) { return Of(self).Read(to, size); },
            .zwrite_file = [](voidpf self, voidpf, const void* from,
                              uLong size) { return Of(self).Write(from, size), size; },
            .ztell64_file = [](voidpf self, voidpf) { return Of(self).Seek(0, ZLIB_FILEFUNC_SEEK_CUR); },
            .zseek64_file = [](voidpf self, voidpf, ZPOS64_T offset,
                               int origin) { return Of(self).Seek(offset, origin), 0L; },
            .zclose_file = [](voidpf, voidpf) { return 0; },
            .zerror_file = [](voidpf self, voidpf) -> int { return Of(self).failed; },
            .opaque = this,
        };
    }

    const bool isNew;
    Handle file;
    bool failed = false;

private:
    static Output& Of(voidpf self) { return *static_cast<Output*>(self); }

    uLong Read(void* to, uLong size) {
        winapi::DWORD read = 0;
        failed |= !winapi::ReadFile(file.get(), to, static_cast<winapi::DWORD>(size), &read, nullptr);
        return read;
    }

    void Write(const void* from, uLong size) {
        winapi::DWORD written = 0;
        failed = failed ||
                 !winapi::WriteFile(file.get(), from, static_cast<winapi::DWORD>(size), &written, nullptr) ||
                 written != size;
    }

    ZPOS64_T Seek(ZPOS64_T offset, int origin) {
        static_assert(ZLIB_FILEFUNC_SEEK_SET == winapi::FILE_BEGIN &&
                      ZLIB_FILEFUNC_SEEK_CUR == winapi::FILE_CURRENT &&
                      ZLIB_FILEFUNC_SEEK_END == winapi::FILE_END);
        winapi::LONGLONG position = 0;
        failed |=
            !winapi::SetFilePointerEx(file.get(), static_cast<winapi::LONGLONG>(offset), &position, origin);
        return position;
    }
};

struct ZipWriter::Facts {
    // Reads from the open file, because the folder's entry may be outdated or belong to a link.
    tuva::result_t Read(const Handle& file) {
        winapi::BY_HANDLE_FILE_INFORMATION facts;
        if (!file || !winapi::GetFileInformationByHandle(file.get(), &facts))
            return tuva::windows::ResultCodeFromLastError();
        size = std::uint64_t{facts.nFileSizeHigh} << 32 | facts.nFileSizeLow;
        dosDate = ToDosDate(facts.ftLastWriteTime);
        return tuva::sOk;
    }

    std::uint64_t size = 0;
    uLong dosDate = 0;
};

ZipWriter::ZipWriter(tuva::ITracer* tracer, std::function<bool()> shouldCancel)
    : tracer_(tracer), shouldCancel_(std::move(shouldCancel)) {}

ZipWriter::~ZipWriter() {
    Close();
}

bool ZipWriter::Open(std::u16string_view archivePath, bool failIfExists, std::uint32_t accessToNew) {
    if (archive_) return false;
    const bool create = failIfExists || tuva::filesystem::IsExists(archivePath) != tuva::sOk;
    output_ = std::make_unique<Output>(string16_t(archivePath), create, accessToNew);
    if (output_->file) {
        zlib_filefunc64_def functions = output_->Functions();
        archive_ =
            zipOpen2_64("", create ? APPEND_STATUS_CREATE : APPEND_STATUS_ADDINZIP, nullptr, &functions);
    }
    if (archive_ && !output_->failed) return true;
    Discard();
    return false;
}

bool ZipWriter::Close(Handle* archive) {
    if (!archive_) return true;
    error_ = Outcome(zipClose(std::exchange(archive_, nullptr), nullptr));
    if (error_ != ZIP_OK) return false;
    if (archive) *archive = std::move(output_->file);
    output_.reset();
    return true;
}

const Handle& ZipWriter::archive() const {
    return output_->file;
}

void ZipWriter::Discard() {
    if (!output_) return;
    if (archive_) zipClose(std::exchange(archive_, nullptr), nullptr);
    if (output_->file && output_->isNew)
        std::ignore = TUVA_TRY(tracer_.get(), tuva::filesystem::DeleteByHandle(output_->file));
    output_.reset();
}

bool ZipWriter::AddFile(std::u16string_view path, std::u16string_view nameInArchive, Links links) {
    if (!archive_ || error_ != ZIP_OK || tuva::filesystem::IsExists(path) != tuva::sOk) return false;
    Handle file;
    Facts facts;
    tuva::result_t result = tuva::sOk;
    if (links == Links::Refuse) {
        result = tuva::filesystem::OpenFileWithoutLinks(path, winapi::GENERIC_READ, kShareAll, 0, file);
    } else {
        file = Handle(winapi::CreateFileW(string16_t(path).c_str(), winapi::GENERIC_READ, kShareAll, nullptr,
                                          winapi::OPEN_EXISTING, 0, {}));
    }
    if (Succeeded(result)) result = facts.Read(file);
    if (Failed(result)) return Fail(path, result);
    const FileChunk whole{0, facts.size};
    return AddChunks(file, facts, EntryName(path, nameInArchive), {&whole, 1}, true);
}

bool ZipWriter::AddFileChunks(const Handle& file, std::u16string_view name, std::span<const FileChunk> chunks,
                              bool single) {
    if (!archive_ || error_ != ZIP_OK) return false;
    Facts facts;
    if (const tuva::result_t result = facts.Read(file); Failed(result)) return Fail(name, result);
    return AddChunks(file, facts, name, chunks, single);
}

bool ZipWriter::AddText(std::u16string_view name, std::string_view text) {
    if (!archive_ || error_ != ZIP_OK) return false;
    winapi::FILETIME now;
    winapi::GetSystemTimeAsFileTime(&now);
    if (!BeginEntry(name, text.size(), ToDosDate(now))) return false;
    error_ = Write(text.data(), text.size());
    return EndEntry(name);
}

bool ZipWriter::Fail(std::u16string_view path, tuva::result_t result) {
    error_ = ZIP_ERRNO;
    TUVA_TRACE(tracer_.get(), 300) << "Opening " << path << " failed, error - " << result;
    TUVA_TRACE(tracer_.get(), 300) << "Zip error: " << error_;
    return false;
}

bool ZipWriter::AddChunks(const Handle& file, const Facts& facts, std::u16string_view name,
                          std::span<const FileChunk> chunks, bool single) {
    for (std::size_t i = 0; i < chunks.size(); ++i) {
        const string16_t entry = string16_t(name) + (single ? u"" : u".chunk" + tuva::ToString16(i));
        if (BeginEntry(entry, chunks[i].size, facts.dosDate)) {
            error_ = Copy(file, chunks[i]);
            if (EndEntry(entry)) continue;
        }
        TUVA_TRACE(tracer_.get(), 300) << "Zip error: " << error_;
        return false;
    }
    return true;
}

bool ZipWriter::BeginEntry(std::u16string_view name, std::uint64_t size, uLong dosDate) {
    const std::string text = ToUtf8(name);
    TUVA_TRACE(tracer_.get(), 800) << "Opening file " << text << " in archive";
    const zip_fileinfo info{.dosDate = dosDate};
    error_ = Outcome(zipOpenNewFileInZip4_64(
        archive_, text.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, kCompressionLevel, 0,
        -MAX_WBITS, kMemoryLevel, Z_DEFAULT_STRATEGY, nullptr, 0, 0, kUtf8Names, size >= kZip64From));
    if (error_ == ZIP_OK) return true;
    TUVA_TRACE(tracer_.get(), 300) << "Failed to open file name " << text << " in archive, error - "
                                   << error_;
    return false;
}

bool ZipWriter::EndEntry(std::u16string_view name) {
    const int closed = Outcome(zipCloseFileInZip(archive_));
    if (error_ != ZIP_OK) {
        TUVA_TRACE(tracer_.get(), 300) << "Write to chunk " << name << " failed, error - " << error_;
        return false;
    }
    error_ = closed;
    return error_ == ZIP_OK;
}

int ZipWriter::Copy(const Handle& source, FileChunk chunk) {
    if (!winapi::SetFilePointerEx(source.get(), static_cast<winapi::LONGLONG>(chunk.offset), nullptr,
                                  winapi::FILE_BEGIN))
        return ZIP_ERRNO;
    char buffer[4096];
    winapi::DWORD read = 0;
    for (std::uint64_t left = chunk.size; left > 0; left -= read) {
        if (shouldCancel_ && shouldCancel_()) return ZIP_ERRNO;
        const auto wanted = static_cast<winapi::DWORD>(std::min<std::uint64_t>(sizeof(buffer), left));
        if (!winapi::ReadFile(source.get(), buffer, wanted, &read, nullptr)) return ZIP_ERRNO;
        if (read == 0) break;
        if (const int error = Write(buffer, read); error != ZIP_OK) return error;
    }
    return ZIP_OK;
}

int ZipWriter::Write(const char* bytes, std::size_t size) {
    return Outcome(zipWriteInFileInZip(archive_, bytes, static_cast<unsigned>(size)));
}

// Returns ZIP_ERRNO if the library missed a failure.
int ZipWriter::Outcome(int answer) const {
    return answer == ZIP_OK && output_->failed ? ZIP_ERRNO : answer;
}

}  // namespace bl::error_reports
