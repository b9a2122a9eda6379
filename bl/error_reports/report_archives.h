// Packs the report files into the archives of one send.
#pragma once

#include "dump_server_config.h"
#include "report_access.h"
#include "tuva/windows/file.h"
#include "zip_writer.h"

namespace bl::error_reports {

struct ReportArchive {
    tuva::string16_t path;
    std::uint32_t fileTypes = 0;  // of what has gone with it
    DumpServerReportType reportType = DumpServerReportType::Product;
    // Open from the start on, so that nobody can put another one in its place.
    tuva::InterfacePtr<tuva::filesystem::File> file = {};
};

// Both throw SendingReportException when the send can't go on.
class ReportPacker {
public:
    using StopQuery = std::function<bool()>;
    using Progress = std::function<void(std::uint32_t percent)>;

    ReportPacker(tuva::ITracer* tracer, tuva::IServiceLocator& locator,
                 error_reporting::ErrorReportsSenderSettings& settings, const ReportFileAccess& access,
                 StopQuery isCancelled, Progress progress);

    // Those that are to be uploaded: none when the caller has named a file for them.
    std::vector<ReportArchive> PackReports();

private:
    using File = error_reporting::ReportFileToSend;

    void CheckDiskSpace() const;
    tuva::windows::Handle PackFilesByMask(const tuva::string16_t& path, std::uint32_t mask, bool isOfCaller);
    bool CreateArchive(const tuva::string16_t& path, std::uint32_t mask, bool isOfCaller,
                       tuva::windows::Handle& archive);
    void CheckArchiveSize(const tuva::windows::Handle& archive) const;

    bool PackFiles(ZipWriter& writer, std::uint32_t mask);
    bool PackFile(ZipWriter& writer, const File& file, const tuva::windows::Handle& source,
                  std::uint64_t size) const;
    bool PackAdditionalFiles(ZipWriter& writer, const File& file) const;
    bool PackFeedbackFiles(ZipWriter& writer);
    bool PackFeedbackFile(ZipWriter& writer, const File& file, std::uint64_t& packed) const;
    void AddMetadataJson(ZipWriter& writer) const;

    tuva::ITracer* const tracer_;
    tuva::IServiceLocator& locator_;
    error_reporting::ErrorReportsSenderSettings& settings_;
    const ReportFileAccess& access_;
    const StopQuery isCancelled_;
    const Progress progress_;
    const bool hasCrashDumpWithCode_;
};

}  // namespace bl::error_reports
