// Selects the parts of a large trace that are worth sending.
#pragma once

#include <functional>
#include <vector>

#include "bl/error_reports/report_types.h"
#include "zip_writer.h"

namespace bl::error_reports {

// Returns whether any file's name has a number after the process ID, such as the exception code in
// "VESP.21.3.10.391_03.07_14.05_1234.SRV.c0000005.dmp".
bool HasCrashDumpWithCode(const tuva::vector_t<error_reporting::ReportFileToSend>& files);

// Cuts a trace down to its beginning and end. If `hasCrashDumpWithCode` is set, first divides the trace at
// the crashes that the process survived.
class TraceChunker {
public:
    // Parts of `sizeLimit` bytes or more are reduced to their first and last `chunkSize` bytes.
    TraceChunker(std::uint64_t sizeLimit, std::uint64_t chunkSize)
        : sizeLimit_(sizeLimit), chunkSize_(chunkSize) {}

    std::vector<FileChunk> ComputeTraceChunks(const tuva::windows::Handle& trace, std::uint64_t size,
                                              bool hasCrashDumpWithCode,
                                              const std::function<bool()>& shouldCancel) const;

private:
    void CutAtSurvivedCrashes(const tuva::windows::Handle& trace, std::uint64_t size,
                              const std::function<bool()>& shouldCancel,
                              std::vector<FileChunk>& chunks) const;
    void AddHeadAndTail(std::uint64_t begin, std::uint64_t end, std::vector<FileChunk>& chunks) const;
    void AddRange(std::uint64_t begin, std::uint64_t end, std::vector<FileChunk>& chunks) const;

    const std::uint64_t sizeLimit_, chunkSize_;
};

}  // namespace bl::error_reports
