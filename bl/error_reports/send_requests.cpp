#include "send_requests.h"

#include <bit>

#include "dump_names.h"
#include "report_folders.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/token.h"
#include "winapi/processes.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace report_file_type;
using tuva::string16_t;

ErrorReportsSenderSettings MakeSettings(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                        SendType type, tuva::vector_t<ReportFileToSend> files) {
    const auto isOn = [&](std::u16string_view name) {
        return tuva::GetEnvironmentValue(environment, name, 1) == 1;
    };
    const auto first = std::ranges::find(files, InstallerLog, &ReportFileToSend::type);
    if (first != files.end()) {
        const string16_t folder = tuva::GetEnvironmentString(environment, u"%TraceRoot%");
        const Paths logs = FindFiles(folder, {u"vx-setup*.log", u"vx-install*.log"});
        first->additionalFiles.assign(logs.begin(), logs.end());
    }
    return {.filesToSend = std::move(files),
            .sendType = type,
            .dumpsFolder = reportFiles.dumpRootIsDefault()
                               ? tuva::GetEnvironmentString(environment, u"%DumpRoot%")
                               : reportFiles.locations().dumpRoot,
            .shouldSendDetects = isOn(u"ShouldSendDetectsDbWithDump"),
            .removeCreatedArchives = isOn(u"RemoveCreatedReportArchives"),
            .traceFileChunkingSizeLimit = reportFiles.settings().traceFileChunkingSizeLimit,
            .traceFileChunkSize = reportFiles.settings().traceFileChunkSize,
            .feedbackSizeLimit = reportFiles.settings().feedbackSizeBudget};
}

}  // namespace

ErrorReportsSenderSettings MakeSenderSettings(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                              SendType type, const ErrorReportRequest& request,
                                              std::u16string_view archivePath) {
    const tuva::windows::RevertToSelfScope asService;  // callers can't read the product's folders
    tuva::vector_t<ReportFileToSend> files;
    for (const ReportFileInfo& file : request.files) {
        if (!std::has_single_bit(file.type)) throw tuva::InvalidArgumentException();
        files.push_back({file});
        files.back().isOfCaller = !reportFiles.IsReportFile(file);
    }
    ErrorReportsSenderSettings settings = MakeSettings(reportFiles, environment, type, std::move(files));
    settings.reportsFileName = archivePath;
    settings.shouldSendSystemInfo = request.shouldSendSystemInfo;
    settings.problem.problemDescription = request.problemDescription;
    if (type == SendType::SupportRequest) {
        // The number becomes a part of the URL's path.
        if (tuva::filesystem::IsDots(request.srfNumberOrTitle)) throw tuva::InvalidArgumentException();
        settings.tracesUrl =
            tuva::GetEnvironmentString(environment, "%TechnicalSupportUploadUrl%", request.urlOrProblemType);
        settings.srfNumber = request.srfNumberOrTitle;
    } else if (type == SendType::BetaFeedback) {
        settings.betaFeedbackUploadUrl = tuva::GetEnvironmentString(environment, "%BetaFeedbackUploadUrl%");
        settings.problem.problemType = request.urlOrProblemType;
        settings.problem.problemTitle = request.srfNumberOrTitle;
    }
    return settings;
}

ErrorReportsSenderSettings TakeInstallerLogs(const ReportFiles& reportFiles, tuva::IEnvironment* environment,
                                             bool afterCleanup, std::u16string_view miniLogPath,
                                             std::u16string_view sysInfoPath) {
    const std::uint32_t type = afterCleanup ? InstallerCleanupLog : InstallerLog;
    tuva::vector_t<ReportFileToSend> files;
    const auto take = [&](std::u16string_view source, std::u16string_view suffix) {
        if (source.empty()) return;
        ReportFileToSend file{{.type = type}};
        file.path =
            fs::JoinPath(reportFiles.locations().dumpRoot,
                         BuildCrashDumpName(afterCleanup ? kCleanupLogPrefix : kInstallerLogPrefix, suffix,
                                            winapi::GetCurrentProcessId(), tuva::DateTime::Now()));
        tuva::Check(fs::MoveFile(source, file.path));
        tuva::Check(fs::GetFileSize(file.path, file.size));
        file.packedSize = EstimatePackedSize(type, file.size);
        files.push_back(std::move(file));
    };
    take(miniLogPath, u"INST.MINI.INSTLOG");
    take(sysInfoPath, u"SYSINFO.TXT");
    return MakeSettings(reportFiles, environment, SendType::CrashReport, std::move(files));
}

}  // namespace bl::error_reports
