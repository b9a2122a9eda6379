// Writes zip archives.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "tuva/trace.h"
#include "tuva/windows/handle.h"

namespace bl::error_reports {

struct FileChunk {
    std::uint64_t offset = 0;
    std::uint64_t size = 0;
};

// Use `Refuse` for files found in a folder, which may have been replaced by links since then.
enum class Links { Refuse, Follow };

// Functions return false on failure. Afterwards, the archive accepts no more entries.
class ZipWriter {
public:
    explicit ZipWriter(tuva::ITracer* tracer, std::function<bool()> shouldCancel = {});
    ~ZipWriter();

    // Creates an archive, or adds to an existing one. No other process can open the file meanwhile.
    // `accessToNew` adds access rights to the handle of a new archive. Network shares may refuse them.
    bool Open(std::u16string_view archivePath, bool failIfExists, std::uint32_t accessToNew = 0);
    // After a failure, the file stays open for `Discard`. On success, `archive` receives the open file, so
    // that no other process can change the file before the caller uses it.
    bool Close(tuva::windows::Handle* archive = nullptr);
    // Valid while the archive is open.
    const tuva::windows::Handle& archive() const;
    // Closes the archive, and deletes it if `Open` created it, even if the thread's user or the path's target
    // has changed.
    void Discard();

    // An empty `nameInArchive` means the file's own name. If the file is missing, returns false, but other
    // entries can follow.
    bool AddFile(std::u16string_view path, std::u16string_view nameInArchive, Links links = Links::Refuse);
    // Adds parts of an open file. Unless `single` is set, the entries are called NAME.chunk0, NAME.chunk1,
    // and so on.
    bool AddFileChunks(const tuva::windows::Handle& file, std::u16string_view name,
                       std::span<const FileChunk> chunks, bool single);
    bool AddText(std::u16string_view name, std::string_view text);

private:
    class Output;
    struct Facts;

    bool Fail(std::u16string_view path, tuva::result_t result);
    bool AddChunks(const tuva::windows::Handle& file, const Facts& facts, std::u16string_view name,
                   std::span<const FileChunk> chunks, bool single);
    bool BeginEntry(std::u16string_view name, std::uint64_t size, unsigned long dosDate);
    bool EndEntry(std::u16string_view name);
    int Copy(const tuva::windows::Handle& source, FileChunk chunk);
    int Write(const char* bytes, std::size_t size);
    int Outcome(int answer) const;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::function<bool()> shouldCancel_;
    std::unique_ptr<Output> output_;
    void* archive_ = nullptr;  // the library's object
    int error_ = 0;            // the library's code
};

}  // namespace bl::error_reports
