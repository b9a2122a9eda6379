// Finds and removes report files. The settings never change, so a task can use this object without a lock,
// and with the same settings from start to end.
#pragma once

#include <functional>

#include "bl/error_reports/error_reports.h"
#include "matchers.h"
#include "tuva/host/environment.h"

namespace bl::error_reports {

std::uint64_t EstimatePackedSize(std::uint32_t type, std::uint64_t size);

class ReportFiles {
public:
    // Without settings, it finds no files.
    ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment);
    // Takes missing settings from the installed product. Throws if the dump folder's path is invalid.
    ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment, ErrorReportingSettings settings);

    const ErrorReportingSettings& settings() const { return settings_; }
    const CrashDumpLocations& locations() const;
    bool dumpRootIsDefault() const { return dumpRootIsDefault_; }

    // Returns the files written at `since` or later. Renames new dumps from Windows first.
    CollectedFiles CollectReportFiles(std::uint32_t typeMask, tuva::DateTime since) const;
    // Returns whether `CollectReportFiles` could have found this file with this type.
    bool IsReportFile(const ReportFileInfo& file) const;
    // Returns the installation date minus the retention period, or 2000-02-01 if no date is stored. Throws if
    // the date isn't a number.
    tuva::DateTime GetReportFilesMinTime() const;
    // Deletes the file, so that each crash is announced only once.
    bool LoadCrashStatistics(const tuva::string16_t& statPath, tuva::string16_t& process,
                             tuva::string16_t& module) const;

    // Returns the last failure, if any.
    tuva::result_t RemoveOldReportFiles(
        const std::function<bool(const FoundReportFile&)>& shouldRemove) const;
    bool IsOlderThanRetention(const FoundReportFile& file) const;
    // If enabled for this installation, limits the age and total size of traces.
    void CleanupTraces() const;

private:
    using FoundFiles = std::vector<FoundReportFile>;

    tuva::ITracer* tracer() const { return tracer_.get(); }
    std::uint32_t retentionDays() const;

    FoundFiles EnumerateFolder(const tuva::string16_t& folderPath, const Matchers& matchers) const;
    FoundFiles CollectSystemDumps() const;
    bool HasProductInFaultStack(const tuva::string16_t& dump) const;
    void RenameNewCrashDumps(FoundFiles& files) const;
    void RenameCrashDump(FoundReportFile& dump, std::uint32_t pid) const;
    bool FilterReportFile(const FoundReportFile& found, tuva::DateTime since,
                          CollectedReportFile& file) const;
    tuva::result_t DeleteReportFile(const tuva::string16_t& path) const;
    void LimitTotalSize(CollectedFiles traces, std::uint64_t limit) const;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IEnvironment> environment_;
    ErrorReportingSettings settings_;
    bool dumpRootIsDefault_ = false;
    Matchers matchers_;
};

}  // namespace bl::error_reports
