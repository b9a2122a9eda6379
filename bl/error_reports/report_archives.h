// Packs the report files of a send into archives.
#pragma once

#include "dump_server_config.h"
#include "report_access.h"
#include "tuva/windows/file.h"
#include "zip_writer.h"

namespace bl::error_reports {

struct ReportArchive {
    tuva::string16_t path;
    std::uint32_t fileTypes = 0;  // types of the files to delete after the upload
    DumpServerReportType reportType = DumpServerReportType::Product;
    // Kept open, so that another file at this path is never uploaded instead.
    tuva::InterfacePtr<tuva::filesystem::File> file = {};
};

class ReportPacker {
public:
    using StopQuery = std::function<bool()>;
    using Progress = std::function<void(std::uint32_t percent)>;

    ReportPacker(tuva::ITracer* tracer, tuva::IServiceLocator& locator,
                 error_reporting::ErrorReportsSenderSettings& settings, const ReportFileAccess& access,
                 StopQuery isCancelled, Progress progress);

    // Returns the archives to upload: none if the caller chose the archive's path. Throws if packing fails.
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
