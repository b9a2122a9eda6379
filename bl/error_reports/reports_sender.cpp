/*
 * Sends a set of report files: gathers extra files, packs them into archives, uploads these and
 * deletes the sources. Run drives this and tells the callback about stages, progress and the final
 * result, into which Send turns any exception. The steps share `settings_.filesToSend`: collecting
 * adds to it, packing uses it and removal takes entries out, so their order in SendAll matters.
 * Cancel only informs the uploader, and the other steps ask it whether to stop. If the settings
 * name a reports file, the archives are packed but not uploaded.
 */
#include "reports_sender.h"

#include "bl/error_reports/system_info.h"
#include "report_folders.h"
#include "send_failure.h"
#include "tuva/expect.h"
#include "tuva/host/environment.h"
#include "tuva/paths.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace error_reporting;
using namespace report_file_type;
using tuva::result_t;
using tuva::string16_t;

// 1.5 MiB, compared with the estimated packed size, not the size on disk.
constexpr std::uint64_t MaximumPackedDetectsFilesSize = 0x180000;
// RemoveSentFiles tests this after the caller's mask, so even ~0u leaves these files on disk and
// in the list.
constexpr std::uint32_t kNeverRemoved = ZorlSystemInfo | Detects | 0x2000 | 0x100;

// Start and share of a stage in the total progress, in percent.
struct StageRange {
    std::uint32_t base, width;
};
// The ranges join without gaps: 0-5, 5-55, 55-75 and 75-100 with system information, or 0-5, 5-45
// and 45-100 without it. Changing one means moving its neighbors. Done and Stopped take the
// default, which gives 100 at any percentage.
StageRange RangeOf(SendStage stage, bool withSystemInfo) {
    switch (stage) {
        case SendStage::Preparing:
            return {0, 5};
        case SendStage::CollectingSystemInfo:
            return {5, withSystemInfo ? 50u : 0u};
        case SendStage::Packing:
            return withSystemInfo ? StageRange{55, 20} : StageRange{5, 40};
        case SendStage::Sending:
            return withSystemInfo ? StageRange{75, 25} : StageRange{45, 55};
        default:
            return {100, 0};
    }
}

ErrorReportsSenderSettings WithSeparator(ErrorReportsSenderSettings settings) {
    if (!fs::EndsWithSeparator(settings.dumpsFolder)) settings.dumpsFolder += u'\\';
    return settings;
}

// Runs while the constructor sets up the uploader, so a failure here means that no sender is
// created.
string16_t GetLastHotfixName(product_platform::IProductHotfix& hotfix) {
    string16_t name;
    tuva::Check(hotfix.GetLastHotfixName(name));
    return name;
}

// Gives the settings an output operator in this file only. It holds a reference, so it must not
// outlive them.
struct Described {
    const ErrorReportsSenderSettings& settings;
};
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const Described& described) {
    const ErrorReportsSenderSettings& all = described.settings;
    out << "files to send";
    for (const ReportFileToSend& file : all.filesToSend) {
        out << " [" << file.path << " of type " << file.type << "], additional files ";
        for (const string16_t& path : file.additionalFiles) out << " [" << path << "]";
    }
    return out << ", sendType " << static_cast<std::uint32_t>(all.sendType) << ", reportsFileName "
               << all.reportsFileName << ", srfNumber " << all.srfNumber << ", dumpsFolder "
               << all.dumpsFolder << ", tracesUrl " << all.tracesUrl << ", betaFeedbackUploadUrl "
               << all.betaFeedbackUploadUrl << ", problemDescription " << all.problem.problemDescription
               << ", problemType " << all.problem.problemType << ", problemTitle " << all.problem.problemTitle
               << ", shouldSendSystemInfo " << all.shouldSendSystemInfo << ", shouldSendDetects "
               << all.shouldSendDetects << ", removeCreatedArchives " << all.removeCreatedArchives
               << ", traceFileChunkingSizeLimit " << all.traceFileChunkingSizeLimit << ", traceFileChunkSize "
               << all.traceFileChunkSize;
}

}  // namespace

ErrorReportsSender::ErrorReportsSender(tuva::IServiceLocator& locator, Callback callback,
                                       product_platform::IProductHotfix& hotfix,
                                       ErrorReportsSenderSettings settings)
    : tracer_(MakeComponentTracer(locator, "ErrorReportsSender")),
      locator_(&locator),
      callback_(std::move(callback)),
      access_(tracer()),
      settings_(WithSeparator(std::move(settings))),
      uploader_(
          tracer(), locator, GetLastHotfixName(hotfix), [this](std::uint64_t sent, std::uint64_t total) {
              // A total of 0 counts as 0 percent, which avoids a division by zero.
              SetProgress(Stage::Sending, total == 0 ? 0 : static_cast<std::uint32_t>(sent * 100 / total));
          }) {
    TUVA_TRACE(tracer(), 700) << "Constructed with settings: " << Described{settings_};
}

void ErrorReportsSender::Run() {
    TUVA_TRACE(tracer(), 700) << "Running";
    // Exceptions come back as results, so the cleanup and the final callbacks below follow
    // failures, too.
    const Result result = Send();
    // The path is stored before the file is written, so a partly written file is deleted as well.
    // After a success it can already be gone, which is no error.
    if (!systemInfo_.empty()) std::ignore = fs::DeleteFile(systemInfo_);
    SetProgress(result == Result::Successful ? Stage::Done : Stage::Stopped, 100);
    // The result comes last, after the final stage and 100 percent.
    std::ignore = tuva::Guarded(tracer(), [&] { return callback_->OnSendResult(result); });
}

void ErrorReportsSender::Cancel() {
    TUVA_TRACE(tracer(), 700) << "Stop reports sending";
    // The system information saver and the packer poll this state through their lambdas, and
    // SendAll checks it again before deleting the remaining files.
    uploader_.Cancel();
}

SendResult ErrorReportsSender::Send() {
    try {
        SendAll();
        TUVA_TRACE(tracer(), 700) << "Send files complete";
        return Result::Successful;
    } catch (const SendingReportException& failure) {
        TUVA_TRACE(tracer(), 300) << failure.what() << ", error = " << GetName(failure.result);
        return failure.result;
    } catch (...) {
        // Must be called inside the handler, because it examines the exception being handled.
        const result_t result = tuva::handle_current_exception(tracer());
        TUVA_TRACE(tracer(), 300) << "Send failed with result " << result;
        // Cancelling can also arrive as an ordinary error code, which must not be reported as an
        // unknown failure.
        return result == tuva::eOperationCancelled ? Result::Canceled : Result::Unknown;
    }
}

void ErrorReportsSender::SendAll() {
    // Both calls add to the list of files, so they must come before the packer uses it.
    CollectSystemInfo();
    CollectDetects();
    SetProgress(Stage::Preparing, 0);
    const std::vector<ReportArchive> archives =
        ReportPacker(
            tracer(), *locator_, settings_, access_, [this] { return uploader_.IsCancelled(); },
            [this](std::uint32_t percent) { SetProgress(Stage::Packing, percent); })
            .PackReports();
    // Declared after `archives`, so it runs before they are destroyed, while their handles are
    // still open. It also runs if an upload throws.
    const tuva::AtScopeEnd cleanUp([&] {
        if (!settings_.removeCreatedArchives) return;
        for (const ReportArchive& archive : archives)
            std::ignore = TUVA_TRY(tracer(), fs::DeleteByHandle(archive.file->handle()));
    });

    if (settings_.reportsFileName.empty()) {
        SetProgress(Stage::Sending, 0);
        SendPackedEarlier();
        // Sources are removed right after their own upload. If a later archive fails, those
        // already sent aren't left behind to be sent again.
        for (const ReportArchive& archive : archives)
            if (SendArchive(archive)) RemoveSentFiles(archive.fileTypes);
    }
    // A cancelled run must not reach the removal below, which would delete files that were never
    // sent.
    if (uploader_.IsCancelled()) throw SendingReportException(Result::Canceled);
    // This also deletes files that the vendor doesn't want.
    RemoveSentFiles(~0u);
}

void ErrorReportsSender::CollectSystemInfo() {
    if (!settings_.shouldSendSystemInfo) return;
    SetProgress(Stage::CollectingSystemInfo, 0);
    tuva::Check(MakeTempFilePath(u"sysinfo.txt", systemInfo_));
    const std::uint32_t level = settings_.sendType == SendType::CrashReport ? 1 : 2;
    const result_t result = tuva::Get<ISystemInfoSaver>(*locator_)->SaveSystemInfo(
        systemInfo_, level, [this] { return uploader_.IsCancelled(); });
    TUVA_TRACE(tracer(), 700) << "SaveSystemInfoToFile finished with code "
                              << tuva::trace::WriteHex32{Code(result)};
    if (result == tuva::eOperationCancelled) throw SendingReportException(Result::Canceled);
    // The report is worth sending even without this file.
    if (Succeeded(result))
        settings_.filesToSend.push_back({{.type = SystemInfo, .path = systemInfo_}, u"sysinfo.txt"});
    SetProgress(Stage::CollectingSystemInfo, 100);

    // This file isn't created here, so it is only added if it exists. Its type is in
    // kNeverRemoved, so it stays on disk after sending.
    const string16_t analysis = Expand(u"%ZorlSysInfo%");
    if (!analysis.empty() && fs::IsExists(analysis) == tuva::sOk)
        settings_.filesToSend.push_back({{.type = ZorlSystemInfo, .path = analysis}});
}

// Adds either all files of the detections database or none.
void ErrorReportsSender::CollectDetects() {
    if (!settings_.shouldSendDetects) return;
    // The database only accompanies a dump. Without one, nothing is added.
    const bool hasDump =
        std::ranges::any_of(settings_.filesToSend, [](auto& file) { return file.type == Dump; });
    if (!tuva::Expect(tracer(), hasDump, "HasFileType(report_file_type::Dump)")) return;
    const string16_t dataPath = Expand(u"%Data%");
    if (!TUVA_EXPECT(tracer(), tuva::sOk == tuva::filesystem::IsExists(dataPath))) return;

    // The mask also takes in companions such as "detects.db-wal", which can hold changes that the
    // main file lacks.
    const Paths files = FindFiles(dataPath, {u"detects.db*"});
    std::uint64_t packSize = 0;
    for (const string16_t& detectsFile : files) {
        std::uint64_t fileSize = 0;
        if (Failed(TUVA_TRY(tracer(), tuva::filesystem::GetFileSize(detectsFile, fileSize)))) {
            TUVA_TRACE(tracer(), 300) << "Cannot get file size for " << detectsFile;
            return;
        }
        TUVA_TRACE(tracer(), 700) << detectsFile << " file has size " << fileSize;
        // Assumes that the write-ahead log packs to a quarter and other files to a sixth. A
        // database of 6 MiB counts as 1 MiB and a log of 2 MiB as 0.5 MiB; together they just
        // reach the limit and still pass.
        packSize += fileSize / (fs::GetFileExtension(detectsFile) == u"db-wal" ? 4 : 6);
        if (!TUVA_EXPECT(tracer(), packSize <= MaximumPackedDetectsFilesSize)) {
            TUVA_TRACE(tracer(), 300) << "Detects files sending skipped because potential pack size "
                                      << packSize << " exceeds limits";
            return;
        }
    }
    // Nothing is added until all files have passed, so the returns above leave the list untouched.
    for (const string16_t& path : files) settings_.filesToSend.push_back({{.type = Detects, .path = path}});
}

string16_t ErrorReportsSender::Expand(std::u16string_view name) const {
    return tuva::GetEnvironmentString(tuva::Get<tuva::IEnvironment>(*locator_).get(), name);
}

// The first two kinds of upload count as done unless they throw. Only UploadDump can answer false,
// and then the archive's sources stay until the end of SendAll.
bool ErrorReportsSender::SendArchive(const ReportArchive& archive) {
    TUVA_TRACE(tracer(), 700) << "Ready to send \"" << archive.path << "\"...";
    switch (settings_.sendType) {
        case SendType::SupportRequest:
            uploader_.UploadLog(archive, settings_.tracesUrl, settings_.srfNumber);
            return true;
        case SendType::BetaFeedback:
            uploader_.UploadFeedback(archive, settings_.betaFeedbackUploadUrl);
            return true;
        default:
            return uploader_.UploadDump(archive);
    }
}

// Uploads archives among the report files as they are. In support requests and feedback, the new archive
// contains them, too.
void ErrorReportsSender::SendPackedEarlier() {
    for (const ReportFileToSend& file : settings_.filesToSend) {
        if (file.type != ReportArchiveFile) continue;
        tuva::windows::Handle handle;
        tuva::Check(access_.Open(file, handle));
        // The answer isn't needed, because these entries stay listed until the final removal.
        SendArchive({.path = file.path, .file = tuva::Make<fs::File>(std::move(handle))});
    }
}

void ErrorReportsSender::RemoveSentFiles(std::uint32_t typeMask) {
    std::erase_if(settings_.filesToSend, [&](const ReportFileToSend& file) {
        if (!(file.type & typeMask)) return false;
        if (file.type & kNeverRemoved) {
            TUVA_TRACE(tracer(), 700) << "File " << file.path << " cannot be removed";
            return false;
        }
        // The entry leaves the list even if this fails, so the deletion is tried only once.
        const result_t result = access_.Delete(file);
        TUVA_TRACE(tracer(), 700) << "Removed file " << file.path << " with result "
                                  << tuva::trace::WriteHex32{Code(result)};
        return true;
    });
}

void ErrorReportsSender::SetProgress(SendStage stage, std::uint32_t percent) {
    // The callback hears of a stage once per change, before any progress within it. Its exceptions
    // are caught, so a faulty listener can't stop the sending.
    if (stage != stage_) {
        stage_ = stage;
        std::ignore = tuva::Guarded(tracer(), [&] { return callback_->OnSendStageChanged(stage); });
    }
    const auto [base, width] = RangeOf(stage, settings_.shouldSendSystemInfo);
    // At 50 percent of Sending with system information, this is 75 + 50 * 25 / 100 = 87. At 51
    // percent it is 87 again, and the test below then spares the callback a repeated value.
    const std::uint32_t overall = base + percent * width / 100;
    if (overall == percent_) return;
    percent_ = overall;
    std::ignore = tuva::Guarded(tracer(), [&] { return callback_->OnSendProgress(overall); });
}

}  // namespace bl::error_reports
