/*
 * Packs the files of a send into zip archives. PackReports checks the disk space, sorts the files,
 * and makes either one archive for each kind of failure found, a single log archive, or a single
 * archive at the caller's path. Each goes through PackFilesByMask and CreateArchive, which chooses
 * between normal and feedback packing, adds the metadata, closes the archive and checks its size.
 * The packer changes the settings it refers to: it reorders filesToSend, and sets the type of
 * files it can't read to 0.
 */
#include "report_archives.h"

#include "dump_names.h"
#include "report_folders.h"
#include "send_failure.h"
#include "trace_chunks.h"
#include "tuva/host/json.h"
#include "tuva/paths.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/thread_priority.h"
#include "winapi/sync.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace error_reporting;
using namespace report_file_type;
using tuva::result_t;
using tuva::string16_t;
using tuva::windows::Handle;

constexpr std::uint32_t kAllTypes = ~0u;
constexpr std::uint32_t kSystemInfos = SystemInfo | ZorlSystemInfo;
constexpr std::uint64_t kMaximum = std::numeric_limits<std::uint64_t>::max();

// Each archive describes one kind of failure. A file can be in several archives.
struct PlannedArchive {
    const char16_t* name;
    std::uint32_t reason;  // types for which the archive is created
    std::uint32_t others;  // types that are added to it
    DumpServerReportType reportType;
};
// With a dump, a system crash dump and a trace, the trace goes into both "dump" and "bsod". A
// trace alone creates no archive.
constexpr PlannedArchive kCrashArchives[] = {
    {u"dump", Dump | PerformanceTrace, Trace | DumpWriterLog | Detects | kSystemInfos,
     DumpServerReportType::Product},
    {u"bsod", SystemCrashDump, Trace | DumpWriterLog | kSystemInfos, DumpServerReportType::Bsod},
    {u"tfu", InstallerLog | InstallerCleanupLog, 0, DumpServerReportType::Setup},
};

// Returns the maximum on overflow, because callers choose the sizes.
std::uint64_t AddSizes(std::uint64_t a, std::uint64_t b) {
    // Compares before adding, because the unsigned sum would wrap around: for b = 1, only a =
    // kMaximum is above kMaximum - 1.
    return a > kMaximum - b ? kMaximum : a + b;
}

bool IsDriverTrace(const ReportFileToSend& file) {
    return file.type == Trace && fs::MatchPathWithMask(file.path, u"*DRV*.etl");
}

std::u16string_view EntryName(const ReportFileToSend& file) {
    return file.nameInArchive.empty() ? fs::GetFileName(file.path) : file.nameInArchive;
}

}  // namespace

// Keeps references to `settings` and `access`, so both must outlive the packer. The question about
// the crash dump is asked once here, while the file types are still as given.
ReportPacker::ReportPacker(tuva::ITracer* tracer, tuva::IServiceLocator& locator,
                           ErrorReportsSenderSettings& settings, const ReportFileAccess& access,
                           StopQuery isCancelled, Progress progress)
    : tracer_(tracer),
      locator_(locator),
      settings_(settings),
      access_(access),
      isCancelled_(std::move(isCancelled)),
      progress_(std::move(progress)),
      hasCrashDumpWithCode_(HasCrashDumpWithCode(settings.filesToSend)) {}

std::vector<ReportArchive> ReportPacker::PackReports() {
    progress_(0);
    CheckDiskSpace();
    // Puts the files with the smallest estimated size first. Feedback is sorted anew in
    // PackFeedbackFiles.
    std::ranges::stable_sort(settings_.filesToSend, {}, &File::packedSize);

    std::vector<ReportArchive> archives;
    // `packed` selects what goes into the archive, and `removed` what may be deleted after the
    // upload. For crash reports that is just the reason, so traces shared by several archives
    // aren't deleted with one of them.
    const auto pack = [&](std::u16string_view name, std::uint32_t packed, std::uint32_t removed,
                          DumpServerReportType type) {
        const string16_t path = fs::JoinPath(settings_.dumpsFolder, MakeReportFileName(name, u"zip"));
        Handle file = PackFilesByMask(path, packed, false);
        archives.push_back({path, removed, type, tuva::Make<fs::File>(std::move(file))});
    };
    if (settings_.sendType == SendType::CrashReport) {
        for (const auto& [name, reason, others, type] : kCrashArchives)
            if (std::ranges::any_of(settings_.filesToSend,
                                    [&](const File& file) { return file.type & reason; }))
                pack(name, reason | others, reason, type);
    } else if (settings_.reportsFileName.empty()) {
        pack(u"log", kAllTypes, 0, DumpServerReportType::Product);
    } else {
        // The returned handle is closed at once and no archive is listed, so nothing is left to
        // upload.
        PackFilesByMask(settings_.reportsFileName, kAllTypes, true);
    }
    progress_(100);
    return archives;
}

void ReportPacker::CheckDiskSpace() const {
    const string16_t& file = settings_.reportsFileName;
    fs::DiskSpace space;
    tuva::Check(GetAvailableSpace(file.empty() ? settings_.dumpsFolder : fs::GetParentPath(file), space));
    std::uint64_t needed = 0;
    // Counts sizes before compression, and each file once even if several archives get it. A sum
    // that would overflow stays at the maximum, which no disk has free, and so leads to the
    // exception.
    for (const File& one : settings_.filesToSend) needed = AddSizes(needed, one.size);
    if (needed <= space.available) return;
    TUVA_TRACE(tracer_, 700) << "Insufficient disk space to create archive, " << space.available
                             << " bytes available , " << needed << " bytes needed";
    throw SendingReportException(SendResult::InsufficientDiskSpace);
}

Handle ReportPacker::PackFilesByMask(const string16_t& path, std::uint32_t mask, bool isOfCaller) {
    TUVA_TRACE(tracer_, 700) << "Pack files by mask " << tuva::ToString(mask, {.base = 16}) << " to " << path;
    const tuva::windows::ThreadPriorityScope inBackground(winapi::THREAD_PRIORITY_BELOW_NORMAL);
    Handle archive;
    // CreateArchive returns false both when stopped and on errors, so the query is asked again to
    // tell them apart.
    if (!CreateArchive(path, mask, isOfCaller, archive))
        throw SendingReportException(isCancelled_() ? SendResult::Canceled
                                                    : SendResult::CantCreateZipArchive);
    return archive;
}

bool ReportPacker::CreateArchive(const string16_t& path, std::uint32_t mask, bool isOfCaller,
                                 Handle& archive) {
    ZipWriter writer(tracer_, isCancelled_);
    // Declared after `writer`, so it runs before the writer is destroyed, on every way out
    // including exceptions.
    const tuva::AtScopeEnd unlessClosed([&] { writer.Discard(); });
    const auto open = [&] {
        // A missing file is the normal case here. Any other failure to delete ends the attempt
        // before the archive is opened.
        const result_t removeExistingResult = fs::DeleteFile(path);
        if (!fs::IsMissing(removeExistingResult) && Failed(TUVA_TRY(tracer_, removeExistingResult)))
            return removeExistingResult;
        return writer.Open(path, true) ? tuva::sOk : tuva::eUnspecifiedError;
    };
    // Only deleting and opening at the caller's path run with the caller's rights. Packing must
    // stay outside of that, because files that aren't the caller's are opened with the service's
    // rights.
    if (isOfCaller ? Failed(access_.AsCaller(open))
                   : !ShouldProceedFolderRemoving(fs::GetParentPath(path)) || Failed(open()))
        return false;

    const bool isFeedback = settings_.sendType == SendType::BetaFeedback;
    // Feedback ignores the mask and goes through all files.
    if (!(isFeedback ? PackFeedbackFiles(writer) : PackFiles(writer, mask))) return false;
    AddMetadataJson(writer);
    // The size is read only after closing, when the metadata and everything else the writer adds
    // are in the archive.
    if (!writer.Close(&archive)) return false;
    CheckArchiveSize(archive);
    return true;
}

// Throws if the archive is too large, but doesn't delete it.
void ReportPacker::CheckArchiveSize(const Handle& archive) const {
    const std::uint64_t limit = settings_.archiveSizeLimit;
    if (limit == 0) return;
    std::uint64_t size = 0;
    tuva::Check(ReadSize(archive, size));
    if (size <= limit) return;
    TUVA_TRACE(tracer_, 700) << "Created archive exceeded size limit (" << (limit >> 20)
                             << "Mb), archive size = " << (size >> 20) << "Mb";
    throw SendingReportException(SendResult::ArchiveSizeLimitExceeded);
}

// --- Crash reports and support requests -----------------------------------------------------------------

bool ReportPacker::PackFiles(ZipWriter& writer, std::uint32_t mask) {
    auto& files = settings_.filesToSend;
    for (std::size_t i = 0; i < files.size(); ++i) {
        File& file = files[i];
        if (!(file.type & mask)) continue;
        Handle source;
        std::uint64_t size = 0;
        if (Failed(access_.Open(file, source)) || Failed(ReadSize(source, size))) {
            TUVA_TRACE(tracer_, 300) << "Failed to get file size [" << file.path << "], skip packing";
            // With type 0 the file also fits no mask or reason of later archives, so it isn't
            // tried again.
            file.type = 0;  // not packed, so it must not be deleted as sent
            continue;
        }
        if (!PackFile(writer, file, source, size)) {
            const bool goOn = settings_.continueOnPackError;
            TUVA_TRACE(tracer_, goOn ? 500 : 300)
                << "Failed to pack \"" << file.path << "\", " << (goOn ? "continue packing" : "aborting");
            if (!goOn) return false;
        }
        // Counts files, not bytes: four files give 0, 25, 50 and 75, and PackReports adds the
        // final 100. Each archive starts again from the beginning.
        progress_(static_cast<std::uint32_t>(i * 100 / files.size()));
    }
    return true;
}

bool ReportPacker::PackFile(ZipWriter& writer, const File& file, const Handle& source,
                            std::uint64_t size) const {
    TUVA_TRACE(tracer_, 700) << "Pack file " << file.path << " of size " << size << " bytes and type "
                             << tuva::ToString(file.type, {.base = 16});
    // Only traces of crash reports are cut, from the limit itself upwards. Everything else is a
    // single chunk from 0 to the file's size.
    const bool inPieces = settings_.sendType == SendType::CrashReport && file.type == Trace &&
                          size >= settings_.traceFileChunkingSizeLimit;
    std::vector<FileChunk> chunks{{0, size}};
    if (inPieces)
        chunks = TraceChunker(settings_.traceFileChunkingSizeLimit, settings_.traceFileChunkSize)
                     .ComputeTraceChunks(source, size, hasCrashDumpWithCode_, isCancelled_);
    return writer.AddFileChunks(source, EntryName(file), chunks, !inPieces) &&
           PackAdditionalFiles(writer, file);
}

bool ReportPacker::PackAdditionalFiles(ZipWriter& writer, const File& file) const {
    TUVA_TRACE(tracer_, 700) << "Packing " << file.additionalFiles.size() << " additional files";
    return std::ranges::all_of(file.additionalFiles, [&](const string16_t& path) {
        // A path that doesn't contain the dumps folder is skipped and counts as success. Otherwise
        // the rest of the path becomes the name: for the folder "D:\dumps", "D:\dumps\a\b.log" is
        // stored as "\a\b.log".
        const std::size_t folder = path.find(settings_.dumpsFolder);
        return folder == path.npos ||
               writer.AddFile(path, path.substr(folder + settings_.dumpsFolder.size()));
    });
}

// --- Feedback, which has a size limit, and the metadata of all archives ---------------------------------

bool ReportPacker::PackFeedbackFiles(ZipWriter& writer) {
    auto& files = settings_.filesToSend;
    // The newest files come first, so that they get the limited space. Driver traces then move
    // behind all others, and both groups stay sorted by time.
    std::ranges::stable_sort(files, std::greater(), &File::modifyTime);
    std::ranges::stable_partition(files, std::not_fn(IsDriverTrace));
    std::uint64_t packed = 0;
    for (std::size_t i = 0; i < files.size(); ++i) {
        // PackFeedbackFile subtracts `packed` from the limit, so it must not be called with more
        // than the limit, or the unsigned result would wrap around. A file that isn't a trace is
        // never cut and can exceed it.
        if (packed > settings_.feedbackSizeLimit || !PackFeedbackFile(writer, files[i], packed)) return false;
        progress_(static_cast<std::uint32_t>(i * 100 / files.size()));
    }
    return true;
}

bool ReportPacker::PackFeedbackFile(ZipWriter& writer, const File& file, std::uint64_t& packed) const {
    const std::uint64_t left = settings_.feedbackSizeLimit - packed;
    // A trace that is too large keeps its end: with a limit of 100 and 70 packed, a trace of 50
    // gives the chunk at 20 with length 30. After that nothing is left, and further traces are
    // skipped without an error. Driver traces are packed whole or not at all.
    const bool isCut = file.type == Trace && file.size > left;
    if (isCut && (left == 0 || IsDriverTrace(file))) return true;
    Handle source;
    std::uint64_t size = 0;
    // Unlike in PackFiles, a file that can't be read ends the whole packing.
    if (Failed(TUVA_TRY(tracer_, access_.Open(file, source))) ||
        Failed(TUVA_TRY(tracer_, ReadSize(source, size))))
        return false;
    packed = isCut ? settings_.feedbackSizeLimit : AddSizes(packed, file.size);
    const FileChunk chunk = isCut ? FileChunk{file.size - left, left} : FileChunk{0, size};
    return writer.AddFileChunks(source, EntryName(file), {&chunk, 1}, !isCut);
}

// A report is worth sending even without metadata.
void ReportPacker::AddMetadataJson(ZipWriter& writer) const {
    // Guarded keeps an exception from leaving this method, and its result is dropped, so
    // CreateArchive goes on to close the archive.
    std::ignore = tuva::Guarded(tracer_, [&] {
        const tuva::anydescrptr_t problem{&settings_.problem, &tuva::DescriptorOf<ProblemRecord>()};
        writer.AddText(u"metadata.json", WriteObjectAsJson(locator_, problem));
    });
}

}  // namespace bl::error_reports
