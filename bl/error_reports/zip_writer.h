// Writes a zip archive, in constant memory.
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

// A file that was found in a folder may have become a link since; one that somebody named may well be one.
enum class Links { Refuse, Follow };

// Failures are traced and answered with false. After the first of them no entry is taken any more.
class ZipWriter {
public:
    explicit ZipWriter(tuva::ITracer* tracer, std::function<bool()> shouldCancel = {});
    ~ZipWriter();

    // Makes a new archive, or adds to the one that is there. Nobody else can open it meanwhile. `accessToNew`
    // asks for more than writing and deleting a new archive, which a network share may refuse.
    bool Open(std::u16string_view archivePath, bool failIfExists, std::uint32_t accessToNew = 0);
    // After a failure the file stays open, for Discard. Who wants to go on with the archive takes it over:
    // nobody else has touched it then.
    bool Close(tuva::windows::Handle* archive = nullptr);
    // As long as it is open.
    const tuva::windows::Handle& archive() const;
    // Closes the archive, and deletes it if Open has made it: whoever the caller is by now, and wherever its
    // path leads.
    void Discard();

    // An empty name is the file's own. A file that isn't there is no lasting failure.
    bool AddFile(std::u16string_view path, std::u16string_view nameInArchive, Links links = Links::Refuse);
    // Of an open file. Unless there is a single one, the entries are called NAME.chunk0, NAME.chunk1 and so
    // on.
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
    void* archive_ = nullptr;  // of the library
    int error_ = 0;            // one of its codes
};

}  // namespace bl::error_reports
