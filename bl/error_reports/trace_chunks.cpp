#include "trace_chunks.h"

#include <cwchar>

#include "tuva/paths.h"
#include "winapi/files.h"

namespace bl::error_reports {
namespace {

constexpr std::string_view kSurvivedCrash =
    "Dump on non-critical (continuable) exception successfully created";

}  // namespace

bool HasCrashDumpWithCode(const tuva::vector_t<error_reporting::ReportFileToSend>& files) {
    return std::ranges::any_of(files, [](const auto& file) {
        const std::u16string_view name = tuva::filesystem::GetFileName(file.path);
        const std::wstring text(name.begin(), name.end());
        unsigned pid = 0;
        int code = 0;
        const auto fits = [&](const wchar_t* pattern) {
            return std::swscanf(text.c_str(), pattern, &pid, &code) == 2;
        };
        return fits(L"%*[^.].%*i.%*i.%*i.%*i_%*02d.%*02d_%*02d.%*02d_%u.%*[^0-9]%d.") ||
               fits(L"%*[^.].%*i.%*i.%*i.%*i%*[^_]_%*02d.%*02d_%*02d.%*02d_%u.%*[^0-9]%d.");
    });
}

std::vector<FileChunk> TraceChunker::ComputeTraceChunks(const tuva::windows::Handle& trace,
                                                        std::uint64_t size, bool hasCrashDumpWithCode,
                                                        const std::function<bool()>& shouldCancel) const {
    std::vector<FileChunk> chunks;
    if (hasCrashDumpWithCode) CutAtSurvivedCrashes(trace, size, shouldCancel, chunks);
    if (chunks.empty() || shouldCancel()) {
        chunks.clear();
        AddHeadAndTail(0, size, chunks);
    }
    return chunks;
}

// Lines can have any length, so this keeps only text that may continue in the next block.
void TraceChunker::CutAtSurvivedCrashes(const tuva::windows::Handle& trace, std::uint64_t size,
                                        const std::function<bool()>& shouldCancel,
                                        std::vector<FileChunk>& chunks) const {
    std::uint64_t cut = 0;
    const auto cutAt = [&](std::uint64_t position) {
        AddRange(cut, position, chunks);
        cut = position;
    };
    if (!winapi::SetFilePointerEx(trace.get(), 0, nullptr, winapi::FILE_BEGIN)) return;
    bool survived = false;  // the current line reports a survived crash
    std::string text;
    char block[0x10000];
    winapi::DWORD read = 0;
    // Text that is written meanwhile is ignored.
    for (std::uint64_t position = 0; position < size && !shouldCancel(); position += read) {
        const auto wanted =
            static_cast<winapi::DWORD>(std::min<std::uint64_t>(sizeof(block), size - position));
        if (!winapi::ReadFile(trace.get(), block, wanted, &read, nullptr) || read == 0) break;
        text.append(block, read);
        std::size_t at = 0;
        for (;;) {
            const std::size_t found = survived ? text.find('\n', at) : text.find(kSurvivedCrash, at);
            if (found == text.npos) break;
            at = found + (survived ? 1 : kSurvivedCrash.size());
            if (survived) cutAt(position + read - (text.size() - at));
            survived = !survived;
        }
        text.erase(0, text.size() - (survived ? 0 : std::min(text.size() - at, kSurvivedCrash.size() - 1)));
    }
    if (survived) cutAt(size);
    if (cut != 0) cutAt(size);
}

void TraceChunker::AddHeadAndTail(std::uint64_t begin, std::uint64_t end,
                                  std::vector<FileChunk>& chunks) const {
    if (chunkSize_ > (end - begin) / 2) {
        chunks.push_back({begin, end - begin});
    } else {
        chunks.insert(chunks.end(), {{begin, chunkSize_}, {end - chunkSize_, chunkSize_}});
    }
}

void TraceChunker::AddRange(std::uint64_t begin, std::uint64_t end, std::vector<FileChunk>& chunks) const {
    if (end - begin < sizeLimit_) {
        chunks.push_back({begin, end - begin});
    } else {
        AddHeadAndTail(begin, end, chunks);
    }
}

}  // namespace bl::error_reports
