// What the error reporting, its sender and their callers hand to one another.
#pragma once

#include "tuva/structure.h"

namespace error_reporting {

// A file has exactly one of them; several make a mask.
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
    std::uint64_t packedSize = 0;  // an estimate
    tuva::DateTime modifyTime;
};

struct ReportFileToSend : ReportFileInfo {
    tuva::string16_t nameInArchive;  // empty: the file's own
    tuva::vector_t<tuva::string16_t> additionalFiles;
    bool isOfCaller = false;  // he alone has named it, so it takes his rights
};

struct ErrorReportRequest {
    tuva::vector_t<ReportFileInfo> files;
    bool shouldSendSystemInfo = false;
    tuva::string16_t problemDescription;
    // The first for a support request, the second for feedback.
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

// For traces, which have no word for a lack of space.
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

// What an archive says of itself in "metadata.json".
struct ProblemRecord {
    tuva::string16_t problemDescription;
    tuva::string8_t problemType;
    tuva::string16_t problemTitle;
    TUVA_RECORD(ProblemRecord, 0xFC91ABA4, problemDescription, problemType, problemTitle)
};

// One request to the sender.
struct ErrorReportsSenderSettings {
    tuva::vector_t<ReportFileToSend> filesToSend;
    SendType sendType = SendType::CrashReport;
    tuva::string16_t reportsFileName;  // the archive is written there, and nothing is uploaded
    tuva::string16_t srfNumber;        // of the support request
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
    std::uint64_t archiveSizeLimit = 0;  // none
    bool continueOnPackError = false;
};

}  // namespace error_reporting
