/*
 * Keeps text files that grow by whole lines, where a line counts only once its line break is
 * written. AppendLine removes an unfinished end before it writes, and LoadLines ignores one, so
 * both agree on the content after an interrupted write. When the complete lines exceed kMostBytes,
 * AppendLine first drops the older ones.
 */
#include "host/framework/line_file.h"

#include "host/framework/files.h"
#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"

namespace host {
namespace {

using tuva::Check;
using tuva::result_t;

constexpr std::uint64_t kMostBytes = 1 << 20;

// Skips an incomplete last line, which remains after a kill during AppendLine.
std::uint64_t EndOfLastLine(tuva::IIO& file) {
    std::uint64_t end = 0;
    Check(file.GetSize(end));
    // Reads backwards byte by byte, which is short if the file ends with a line break. Without any
    // line break, the result is 0.
    for (; end > 0; --end) {
        char last = 0;
        std::uint32_t read = 0;
        Check(file.Seek(tuva::SeekOrigin::Begin, static_cast<std::int64_t>(end - 1), nullptr));
        Check(file.Read(&last, 1, read));
        if (last == '\n') break;
    }
    return end;
}

void DropOlderHalf(const tuva::string16_t& path, std::uint64_t end) {
    tuva::string8_t content;
    Check(LoadFile(path, content));
    const auto lines = std::string_view(content).substr(0, end);
    // Cuts only after a line break. For "aa\nbb\ncc\n", `end` is 9, the search from 4 finds the
    // break at 5, and "cc\n" remains. Less than half remains, so the repeated AppendLine comes to
    // an end.
    Check(SaveFile(path, lines.substr(lines.find('\n', end / 2) + 1)));
}

}  // namespace

void AppendLine(std::u16string_view path, std::string_view text) {
    using namespace tuva::filesystem;
    const std::string line = std::string(text) + "\n";
    tuva::InterfacePtr<tuva::IIO> file;
    Check(File::Open(path, kRead | kWrite | kShareRead, Disposition::OpenAlways, file));
    const std::uint64_t end = EndOfLastLine(*file);
    if (end > kMostBytes) {
        // Our handle shares the file only for reading, so it must be closed before the file is
        // rewritten.
        file.reset();
        DropOlderHalf(tuva::string16_t(path), end);
        return AppendLine(path, text);
    }
    // Otherwise, the new line would be joined to the unfinished one.
    Check(file->SetSize(end));
    Check(file->Seek(tuva::SeekOrigin::Begin, static_cast<std::int64_t>(end), nullptr));
    std::uint32_t written = 0;
    Check(file->Write(line.data(), static_cast<std::uint32_t>(line.size()), written));
    // The part that was written has no line break, so the next call removes it.
    if (written != line.size()) throw tuva::ResultCodeException(tuva::eOutOfSpace);
}

std::vector<std::string> LoadLines(const tuva::string16_t& path) {
    tuva::string8_t content;
    // A missing file counts as empty; other failures throw.
    if (const result_t loaded = LoadFile(path, content); loaded != tuva::eFileNotFound) Check(loaded);
    const auto lines = tuva::text::Split(content, "\n");
    // Leaves out what follows the last line break: nothing, or an unfinished line. "a\nb\nc" gives
    // "a" and "b".
    return {lines.begin(), lines.end() - 1};
}

}  // namespace host
