// Finds, sends, and removes crash dumps, traces, and logs.
#pragma once

#include "bl/error_reports/dump_events.h"
#include "bl/error_reports/report_types.h"
#include "bl/ipm/ipm_service.h"

namespace error_reporting {

inline constexpr tuva::ClassId kErrorReportingClass{0xA9EFCBB5};
inline constexpr char16_t kErrorReportingService[] =
    u"product_platform.bl.error_reporting.ErrorReportingLogic";

struct CrashDumpNaming {
    tuva::string16_t productPrefix;  // for trace files
    tuva::string16_t dumpPrefix;
    tuva::vector_t<tuva::string16_t> watchedProcesses;  // executables for which Windows writes dumps
    TUVA_RECORD(CrashDumpNaming, 0x90934CDC, productPrefix, dumpPrefix, watchedProcesses)
};

struct CrashDumpLocations {
    tuva::string16_t dumpRoot;  // for the product's dumps, traces, and archives
    tuva::string16_t minidumpFolder;
    tuva::string16_t kernelDumpFile;
    TUVA_RECORD(CrashDumpLocations, 0x90934CDD, dumpRoot, minidumpFolder, kernelDumpFile)
};

struct ErrorReportingSettings {
    tuva::vector_t<tuva::string8_t>
        productModules;  // system dumps count only if one of these modules took part in the crash
    bool collectSystemDumps = true;
    bool protectSending = false;
    std::optional<CrashDumpNaming> naming;        // default: from the installed product
    std::optional<CrashDumpLocations> locations;  // default: from the installed product and Windows
    std::optional<std::uint32_t> retentionDays;   // default: 7
    std::uint64_t traceFileChunkingSizeLimit = kDefaultTraceFileChunkingSizeLimit;
    std::uint64_t traceFileChunkSize = kDefaultTraceFileChunkSize;
    std::uint64_t feedbackSizeBudget = kDefaultFeedbackSizeLimit;
    TUVA_RECORD(ErrorReportingSettings, 0x90934CDB, productModules, collectSystemDumps, protectSending,
                naming, locations, retentionDays, traceFileChunkingSizeLimit, traceFileChunkSize,
                feedbackSizeBudget)
};

// Called by the host. Until `Initialize` has succeeded, no report files are found.
struct IErrorReporting : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D930BDF};
    virtual tuva::result_t Initialize(const ErrorReportingSettings* settings) = 0;
};

enum class ReportFilesKind : std::uint32_t { NewDumps = 0, AllFiles = 1, FeedbackTraces = 2 };

// Called on a thread of the thread pool.
struct IReportFilesCallback : tuva::IObject {
    virtual tuva::result_t OnReportFiles(ReportFilesKind kind,
                                         const tuva::vector_t<ReportFileInfo>& files) = 0;
};

// A running send. Canceling it, or releasing the last reference, stops the send, and waits for its end unless
// this happens in a callback.
using IOperationHandle = ipm::ICancellableRequest;

struct IErrorReports : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DBEFFD9};
    // Checks for new dumps once the machine is online. Calls back only if it finds any. Returns 1 without
    // checking in init mode or silent mode.
    virtual tuva::result_t CheckNewDumps(IReportFilesCallback* callback) = 0;
    virtual tuva::result_t GetReportFiles(IReportFilesCallback* callback) = 0;
    // A send continues after the call, as long as the caller holds `handle`. If it succeeds, the files that
    // it could read are deleted, even if the vendor didn't want them. Files that aren't known report files
    // are accessed with the caller's rights.
    virtual tuva::result_t SendReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                      tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t SendToSupport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                         tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t PackReport(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                      std::u16string_view archivePath,
                                      tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t MarkReportFilesShown() = 0;
    // Always removes the ".stat" files, too. Returns 1 if a file couldn't be removed.
    virtual tuva::result_t RemoveReportFiles(std::uint32_t typeMask) = 0;
    // Saves an archive on the caller's desktop that only administrators can open. `since` limits only the
    // system dumps.
    virtual tuva::result_t CreateSupportTracesArchive(tuva::DateTime since,
                                                      const tuva::vector_t<tuva::string16_t>& additionalFiles,
                                                      tuva::string16_t& archivePath) = 0;
};

struct IFeedbackReports : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE2A9056};
    // Calls back after up to three seconds, because traces may have just been enabled.
    virtual tuva::result_t GetFeedbackTraces(IReportFilesCallback* callback) = 0;
    virtual tuva::result_t SendFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                        tuva::InterfacePtr<IOperationHandle>& handle) = 0;
    virtual tuva::result_t PackFeedback(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                        std::u16string_view archivePath,
                                        tuva::InterfacePtr<IOperationHandle>& handle) = 0;
};

// Sends the logs of a failed update or uninstallation. Empty paths are skipped.
struct IInstallerLogsReporter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x58CF2703};
    virtual tuva::result_t SendInstallerLogs(bool afterCleanup, std::u16string_view miniLogPath,
                                             std::u16string_view sysInfoPath) = 0;
};

}  // namespace error_reporting
