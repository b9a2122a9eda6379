// The report files under one set of settings. It never changes, so a task that holds it works with the same
// settings from its start to its end, and needs no lock.
#pragma once

#include <functional>

#include "bl/error_reports/error_reports.h"
#include "matchers.h"
#include "tuva/host/environment.h"

namespace bl::error_reports {

std::uint64_t EstimatePackedSize(std::uint32_t type, std::uint64_t size);

class ReportFiles {
public:
    // Without settings it knows no file.
    ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment);
    // What the settings leave open is taken from the installed product. Throws.
    ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment, ErrorReportingSettings settings);

    const ErrorReportingSettings& settings() const { return settings_; }
    const CrashDumpLocations& locations() const;
    bool dumpRootIsDefault() const { return dumpRootIsDefault_; }

    // Those written at `since` or later. Raw dumps get their names on the way.
    CollectedFiles CollectReportFiles(std::uint32_t typeMask, tuva::DateTime since) const;
    // Whether that could have found the file, as one of this type.
    bool IsReportFile(const ReportFileInfo& file) const;
    // The retention before the installation. Throws when its date is no number.
    tuva::DateTime GetReportFilesMinTime() const;
    // Deletes the file, so that a crash is told once.
    bool LoadCrashStatistics(const tuva::string16_t& statPath, tuva::string16_t& process,
                             tuva::string16_t& module) const;

    // Answers the last failure.
    tuva::result_t RemoveOldReportFiles(
        const std::function<bool(const FoundReportFile&)>& shouldRemove) const;
    bool IsOlderThanRetention(const FoundReportFile& file) const;
    // Where the installation asks for it, traces go sooner and have a limit of size.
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
