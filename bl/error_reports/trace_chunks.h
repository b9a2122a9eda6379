// Which parts of a large trace are worth sending.
#pragma once

#include <functional>
#include <vector>

#include "bl/error_reports/report_types.h"
#include "zip_writer.h"

namespace bl::error_reports {

// A dump that names the code of its exception: "VESP.21.3.10.391_03.07_14.05_1234.SRV.c0000005.dmp".
bool HasCrashDumpWithCode(const tuva::vector_t<error_reporting::ReportFileToSend>& files);

// Cuts a trace into head and tail or, when there is such a dump, into the times between the crashes that the
// process has survived.
class TraceChunker {
public:
    // A part of at least `sizeLimit` is given by two pieces of `chunkSize`.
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
