// Crash dumps, traces and logs: finding, sending and removing them.
#pragma once

#include "bl/error_reports/dump_events.h"
#include "bl/error_reports/report_types.h"
#include "bl/ipm/ipm_service.h"

namespace error_reporting {

inline constexpr tuva::ClassId kErrorReportingClass{0xA9EFCBB5};
inline constexpr char16_t kErrorReportingService[] =
    u"product_platform.bl.error_reporting.ErrorReportingLogic";

struct CrashDumpNaming {
    tuva::string16_t productPrefix;  // of traces
    tuva::string16_t dumpPrefix;
    tuva::vector_t<tuva::string16_t> watchedProcesses;  // those that Windows writes dumps of
    TUVA_RECORD(CrashDumpNaming, 0x90934CDC, productPrefix, dumpPrefix, watchedProcesses)
};

struct CrashDumpLocations {
    tuva::string16_t dumpRoot;  // the product's dumps, traces and archives
    tuva::string16_t minidumpFolder;
    tuva::string16_t kernelDumpFile;
    TUVA_RECORD(CrashDumpLocations, 0x90934CDD, dumpRoot, minidumpFolder, kernelDumpFile)
};

struct ErrorReportingSettings {
    tuva::vector_t<tuva::string8_t>
        productModules;  // a crash of the system counts when one of them took part
    bool collectSystemDumps = true;
    bool protectSending = false;
    std::optional<CrashDumpNaming> naming;        // else those of the installed product
    std::optional<CrashDumpLocations> locations;  // likewise
    std::optional<std::uint32_t> retentionDays;   // else 7
    std::uint64_t traceFileChunkingSizeLimit = kDefaultTraceFileChunkingSizeLimit;
    std::uint64_t traceFileChunkSize = kDefaultTraceFileChunkSize;
    std::uint64_t feedbackSizeBudget = kDefaultFeedbackSizeLimit;
    TUVA_RECORD(ErrorReportingSettings, 0x90934CDB, productModules, collectSystemDumps, protectSending,
                naming, locations, retentionDays, traceFileChunkingSizeLimit, traceFileChunkSize,
                feedbackSizeBudget)
};

// For the host. No file is found before its first call.
struct IErrorReporting : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D930BDF};
    virtual tuva::result_t Initialize(const ErrorReportingSettings* settings) = 0;
};

enum class ReportFilesKind : std::uint32_t { NewDumps = 0, AllFiles = 1, FeedbackTraces = 2 };

// Called on a thread of the pool.
struct IReportFilesCallback : tuva::IObject {
    virtual tuva::result_t OnReportFiles(ReportFilesKind kind,
                                         const tuva::vector_t<ReportFileInfo>& files) = 0;
};

// A send that runs. Cancelling it, or releasing the last reference, ends it and waits for that.
using IOperationHandle = ipm::ICancellableRequest;

struct IErrorReports : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DBEFFD9};
    // Checks once the Internet is there. The callback is only called when there are dumps that the user
    // hasn't seen. 1: no check, because the product is being set up or keeps silent.
    virtual tuva::result_t CheckNewDumps(IReportFilesCallback* callback) = 0;
    virtual tuva::result_t GetReportFiles(IReportFilesCallback* callback) = 0;
    // A send goes on after the call, as long as the handle is held. At a good end its files are deleted: also
    // those that the maker didn't want. Of files that are no reports it takes those that the caller may open.
    virtual tuva::result_t SendReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                      tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t SendToSupport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                         tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t PackReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                      std::u16string_view archivePath,
                                      tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t MarkReportFilesShown() = 0;
    // The ".stat" files go with every mask. 1: some file stayed.
    virtual tuva::result_t RemoveReportFiles(std::uint32_t typeMask) = 0;
    // On the caller's desktop, for administrators only. `since` chooses among the system's dumps.
    virtual tuva::result_t CreateSupportTracesArchive(tuva::DateTime since,
                                                      const tuva::vector_t<tuva::string16_t>& additionalFiles,
                                                      tuva::string16_t& archivePath) = 0;
};

struct IFeedbackReports : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE2A9056};
    // Gives traces that were just switched on up to three seconds to appear.
    virtual tuva::result_t GetFeedbackTraces(IReportFilesCallback* callback) = 0;
    virtual tuva::result_t SendFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                        tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t PackFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                        std::u16string_view archivePath,
                                        tuva::InterfacePtr<IOperationHandle>& handle) = 0;
};

// After an installation that failed. An empty path is left out.
struct IInstallerLogsReporter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x58CF2703};
    virtual tuva::result_t SendInstallerLogs(bool afterCleanup, std::u16string_view miniLogPath,
                                             std::u16string_view sysInfoPath) = 0;
};

}  // namespace error_reporting
