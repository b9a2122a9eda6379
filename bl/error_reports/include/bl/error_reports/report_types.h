// Types shared by the error reporting, its callers, and its sender.
#pragma once

#include "tuva/structure.h"

namespace error_reporting {

// Each file has exactly one type. Masks combine several.
namespace report_file_type {
enum : std::uint32_t {
    Dump = 0x1,  // of the product
    SystemCrashDump = 0x2,
    Trace = 0x4,
    ReportArchiveFile = 0x8,
    DumpWriterLog = 0x10,
    InstallerLog = 0x20,
    InstallerCleanupLog = 0x40,
    PerformanceTrace = 0x80,
    SystemInfo = 0x10000,
    ZorlSystemInfo = 0x20000,
    DumpStatistics = 0x100000,  // the ".stat" file of a dump
    Detects = 0x200000,
};
}  // namespace report_file_type

struct ReportFileInfo {
    std::uint32_t type = report_file_type::Dump;
    tuva::string16_t path;
    std::uint64_t size = 0;
    std::uint64_t packedSize = 0;  // estimated
    tuva::DateTime modifyTime;
};

struct ReportFileToSend : ReportFileInfo {
    tuva::string16_t nameInArchive;  // empty: the file's own name
    tuva::vector_t<tuva::string16_t> additionalFiles;
    bool isOfCaller = false;  // not a known report file, so accessed with the caller's rights
};

struct ErrorReportRequest {
    tuva::vector_t<ReportFileInfo> files;
    bool shouldSendSystemInfo = false;
    tuva::string16_t problemDescription;
    // Support requests use the URL and the number, feedback uses the problem type and the title.
    tuva::string8_t urlOrProblemType;
    tuva::string16_t srfNumberOrTitle;
};

enum class SendType : std::uint32_t { PackOnly = 0, SupportRequest = 1, CrashReport = 2, BetaFeedback = 3 };

enum class SendResult : std::uint32_t {
    Unknown = 0,
    Canceled = 1,
    CantGetSystemInformation = 2,
    CantCreateZipArchive = 3,
    CantSendInformationToFTP = 4,
    CantSendInformationToFTPPathNotFound = 5,
    Successful = 6,
    ArchiveSizeLimitExceeded = 7,
    CantResolveProxy = 8,
    ProxyWrongCrendentials = 9,
    OtherNetworkError = 10,
    InsufficientDiskSpace = 11,
};

// Returns a name for traces. InsufficientDiskSpace has none, and becomes "Unknown".
constexpr const char* GetName(SendResult result) {
    constexpr const char* kNames[] = {"Unknown",
                                      "Canceled",
                                      "CantGetSystemInformation",
                                      "CantCreateZipArchive",
                                      "CantSendInformationToFTP",
                                      "CantSendInformationToFTPPathNotFound",
                                      "Successful",
                                      "ArchiveSizeLimitExceeded",
                                      "CantResolveProxy",
                                      "ProxyWrongCrendentials",
                                      "OtherNetworkError"};
    const auto number = static_cast<std::uint32_t>(result);
    return kNames[number < std::size(kNames) ? number : 0];
}

enum class SendStage : std::uint32_t {
    Done = 0,
    Preparing = 1,
    CollectingSystemInfo = 2,
    Packing = 3,
    Sending = 4,
    Stopped = 5,
};

struct ISendReportsCallback : tuva::IObject {
    virtual tuva::result_t OnSendResult(SendResult result) = 0;
    virtual tuva::result_t OnSendProgress(std::uint32_t percent) = 0;
    virtual tuva::result_t OnSendStageChanged(SendStage stage) = 0;
};

inline constexpr std::uint64_t kDefaultTraceFileChunkingSizeLimit = 0x40000000;
inline constexpr std::uint64_t kDefaultTraceFileChunkSize = 0x6400000;
inline constexpr std::uint64_t kDefaultFeedbackSizeLimit = 0x80000000;

// Contents of "metadata.json" in an archive.
struct ProblemRecord {
    tuva::string16_t problemDescription;
    tuva::string8_t problemType;
    tuva::string16_t problemTitle;
    TUVA_RECORD(ProblemRecord, 0xFC91ABA4, problemDescription, problemType, problemTitle)
};

// Settings of a single send.
struct ErrorReportsSenderSettings {
    tuva::vector_t<ReportFileToSend> filesToSend;
    SendType sendType = SendType::CrashReport;
    tuva::string16_t reportsFileName;  // if set, the archive is saved there instead of being uploaded
    tuva::string16_t srfNumber;        // number of the support request
    tuva::string16_t dumpsFolder;
    tuva::string8_t tracesUrl;
    tuva::string8_t betaFeedbackUploadUrl;
    ProblemRecord problem;
    bool shouldSendSystemInfo = false;
    bool shouldSendDetects = true;
    bool removeCreatedArchives = true;
    std::uint64_t traceFileChunkingSizeLimit = kDefaultTraceFileChunkingSizeLimit;
    std::uint64_t traceFileChunkSize = kDefaultTraceFileChunkSize;
    std::uint64_t feedbackSizeLimit = kDefaultFeedbackSizeLimit;
    std::uint64_t archiveSizeLimit = 0;  // 0: no limit
    bool continueOnPackError = false;
};

}  // namespace error_reporting
