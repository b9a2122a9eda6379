/*
 * Finds the report files in the dump folder and, if enabled, the system's own crash dumps, and
 * deletes old ones. The constructor settles names and folders and builds matchers from them; after
 * that, the methods are const and work from these fixed settings. CollectReportFiles lists the
 * folder, renames new crash dumps, adds the system dumps and passes each candidate through a
 * filter for size and time, which also fills in the details for the caller. A candidate that can't
 * be opened or measured is dropped, and the rest are still returned. Cleanup starts from the same
 * listings and deletes without following links.
 */
#include "report_files.h"

#include "dump_names.h"
#include "report_folders.h"
#include "tuva/expect.h"
#include "tuva/host/dump_writer.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/without_links.h"
#include "wer_helper.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace report_file_type;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;
using tuva::windows::Handle;

// Applies only if the settings hold no value. A configured 0 is kept, and then the limit is the
// current or installation time itself.
constexpr std::uint32_t kDefaultRetentionDays = 7;
constexpr DateTime kBeforeAllFiles{DateTime::kUnixEpoch + 949'363'200 * DateTime::kPerSecond};  // 2000-02-01
constexpr char16_t kMinidumps[] = u"*.dmp";
constexpr std::size_t kLongestStatistics = 4096;  // for the first two lines

// Returns DateTime() where the unsigned subtraction would wrap around. At 10 days of ticks, `days`
// = 7 leaves 3 days, while `days` = 12 is more than 10 and gives DateTime().
DateTime DaysBefore(DateTime time, std::uint32_t days) {
    constexpr std::uint64_t kDay = 24 * 3600 * DateTime::kPerSecond;
    return days > time.ticks() / kDay ? DateTime() : DateTime(time.ticks() - days * kDay);
}

// A dump of 1023 bytes is dropped and one of 1024 stays. Traces need a single byte, which leaves
// out empty ones. Other types pass at any size, even empty.
std::uint64_t MinimumSize(std::uint32_t type) {
    if (type & (Dump | SystemCrashDump | ReportArchiveFile | PerformanceTrace)) return 1024;
    return type == Trace ? 1 : 0;
}

CrashDumpLocations DefaultLocations() {
    CrashDumpLocations locations{.dumpRoot = GetDumpFolder(product_info::GetProductInfo())};
    tuva::windows::RegKey key;
    // A missing key or value is no error. The dump folder is set in any case, and without the
    // system locations there are just fewer places to look.
    if (Succeeded(key.OpenForRead(winapi::HKEY_LOCAL_MACHINE,
                                  u"SYSTEM\\CurrentControlSet\\Control\\CrashControl"))) {
        std::ignore = key.QueryString(u"MinidumpDir", locations.minidumpFolder, true);
        std::ignore = key.QueryString(u"DumpFile", locations.kernelDumpFile, true);
    }
    return locations;
}

// Opens a file to read its size and times, even if its writer doesn't share it.
result_t OpenToAsk(const string16_t& path, Handle& file) {
    return fs::OpenFileWithoutLinks(path, winapi::FILE_READ_ATTRIBUTES, kShareAll, 0, file);
}

// Sets both times or, on failure, neither.
result_t ReadTimes(const Handle& file, DateTime& created, DateTime& written) {
    winapi::FILETIME creation, lastWrite;
    if (!winapi::GetFileTime(file.get(), &creation, nullptr, &lastWrite))
        return tuva::windows::ResultCodeFromLastError();
    created = DateTime(Ticks(creation));
    written = DateTime(Ticks(lastWrite));
    return tuva::sOk;
}

// Decodes invalid UTF-8 as one character per byte.
string16_t DecodeLine(std::string_view line) {
    // Splitting at '\n' leaves the '\r' of a Windows line end behind.
    if (line.ends_with('\r')) line.remove_suffix(1);
    // Without a NUL, `find` returns npos and `substr` keeps the whole line.
    line = line.substr(0, line.find('\0'));
    string16_t text;
    // The loop reads the bytes as unsigned, so 0xE9 becomes U+00E9. A signed char would be
    // extended to 0xFFE9.
    if (Failed(tuva::text::Utf8ToUtf16(line, text)))
        for (const unsigned char byte : line) text += byte;
    return text;
}

// Reads once, up to 4096 bytes, and sets both lines or neither. "a.exe\nb.dll" is accepted if the
// read ends before the buffer is full. If the text fills all 4096 bytes, it is refused, because
// the second line could be cut off. A newline after the second line proves that it is complete.
bool ReadTwoLines(const Handle& file, string16_t& first, string16_t& second) {
    char buffer[kLongestStatistics];
    winapi::DWORD read = 0;
    if (!winapi::ReadFile(file.get(), buffer, sizeof(buffer), &read, nullptr)) return false;
    const auto lines = tuva::text::Split(std::string_view(buffer, read), "\n");
    // The second line may end at the end of the file, but not at the end of the buffer.
    if (lines.size() < 2 || (lines.size() == 2 && (lines[1].empty() || read == sizeof(buffer)))) return false;
    first = DecodeLine(lines[0]);
    second = DecodeLine(lines[1]);
    return true;
}

}  // namespace

// Compares the whole type, so a combination of type bits finds no ratio and gets its size back
// unchanged, like an unknown type. A Dump of 4,000,000 bytes is estimated at 1,000,000. Fractions
// are cut off.
std::uint64_t EstimatePackedSize(std::uint32_t type, std::uint64_t size) {
    constexpr std::pair<std::uint32_t, double> kRatios[] = {
        {Dump, 4.0},
        {SystemCrashDump, 4.0},
        {Trace, 7.0},
        {DumpWriterLog, 7.0},
        {InstallerLog, 7.0},
        {InstallerCleanupLog, 7.0},
        {PerformanceTrace, 6.0},
        {0x200, 1.01},
        {0x400, 1.05},
        {0x800, 1.01},
    };
    for (const auto& [known, ratio] : kRatios)
        if (known == type) return static_cast<std::uint64_t>(static_cast<double>(size) / ratio);
    return size;
}

ReportFiles::ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment)
    : tracer_(tracer), environment_(environment) {}

// `dumpRootIsDefault_` is worked out from `settings_`, which is declared before it and so already
// holds the moved argument. This must happen before the body runs, because the body fills in
// missing locations and the difference is lost.
ReportFiles::ReportFiles(tuva::ITracer* tracer, tuva::IEnvironment* environment,
                         ErrorReportingSettings settings)
    : tracer_(tracer),
      environment_(environment),
      settings_(std::move(settings)),
      dumpRootIsDefault_(!settings_.locations) {
    // Naming and locations are each replaced as a whole. If the caller gives one of them, its
    // fields aren't completed from the defaults.
    if (!settings_.naming)
        settings_.naming = {DefaultProductPrefix(), DefaultDumpPrefix(), GetExecutableUnits(tracer)};
    if (!settings_.locations) settings_.locations = DefaultLocations();

    // A reference, so the corrected path ends up in the settings, where both EnumerateFolder's
    // callers and IsReportFile take it from.
    string16_t& root = settings_.locations->dumpRoot;
    if (!fs::IsAbsolute(root)) tuva::Check(fs::GetFullPath(root, root));
    fs::NormalizePath(root);  // otherwise, its files would seem to be behind a link

    const CrashDumpNaming& naming = *settings_.naming;
    // Built once, because the names to look for never change. Their order matters: in
    // EnumerateFolder, the first matcher that accepts a name describes the file.
    matchers_ = MakeReportFileMatchers(tracer, naming.productPrefix, naming.dumpPrefix,
                                       naming.watchedProcesses, naming.dumpPrefix + u"BH");
}

// Without settings, all locations are empty. ShouldProceedFolderRemoving rejects an empty path,
// and that is how an object without settings finds no files. The static object keeps the returned
// reference valid after the call.
const CrashDumpLocations& ReportFiles::locations() const {
    static const CrashDumpLocations kNowhere;
    return settings_.locations ? *settings_.locations : kNowhere;
}

std::uint32_t ReportFiles::retentionDays() const {
    return settings_.retentionDays.value_or(kDefaultRetentionDays);
}

// --- Finding files ------------------------------------------------------------------------------------

CollectedFiles ReportFiles::CollectReportFiles(std::uint32_t typeMask, DateTime since) const {
    // Needs both the type bit and the setting, because each system dump must have its fault stack
    // examined.
    const FoundFiles ofSystem =
        (typeMask & SystemCrashDump) && settings_.collectSystemDumps ? CollectSystemDumps() : FoundFiles();
    FoundFiles found = EnumerateFolder(locations().dumpRoot, SelectMatchers(matchers_, typeMask));
    // Must come before the filter, which opens each file by its path and copies that path into the
    // result.
    RenameNewCrashDumps(found);
    // Added after the renaming, which is only meant for files in the product's own folder.
    found.insert(found.end(), ofSystem.begin(), ofSystem.end());

    CollectedFiles files;
    // Each candidate gets a fresh result, since the filter can return false with some fields
    // already filled in.
    for (const FoundReportFile& candidate : found)
        if (CollectedReportFile file; FilterReportFile(candidate, since, file))
            files.push_back(std::move(file));
    return files;
}

ReportFiles::FoundFiles ReportFiles::EnumerateFolder(const string16_t& folderPath,
                                                     const Matchers& matchers) const {
    FoundFiles files;
    // If the folder itself is a link, this call removes the link and nothing is listed.
    if (!TUVA_EXPECT(tracer(), ShouldProceedFolderRemoving(folderPath))) return files;
    fs::FindHandle find;
    // Any code other than sOk ends the loop, be it the end of the list or an error. An error
    // midway therefore still returns the files found until then.
    for (result_t result = TraceFailure(tracer(), find.FindFirst(folderPath), "find.Open(folderPath)");
         result == tuva::sOk; result = TUVA_TRY(tracer(), find.FindNext())) {
        if (!find.IsFile()) continue;
        const string16_t name = find.GetFileName();
        FoundReportFile file;
        // Stops at the first matcher that accepts the name. Match also fills in `file`: its type
        // and tag come from nowhere else.
        if (std::ranges::none_of(matchers, [&](const auto& matcher) { return matcher->Match(name, file); }))
            continue;
        file.path = fs::JoinPath(folderPath, name);
        files.push_back(std::move(file));
    }
    return files;
}

ReportFiles::FoundFiles ReportFiles::CollectSystemDumps() const {
    Paths paths;
    // If this folder can't be listed, the product's own files must still be found.
    std::ignore =
        tuva::Guarded(tracer(), [&] { paths = FindFiles(locations().minidumpFolder, {kMinidumps}); });
    const string16_t& kernelDump = locations().kernelDumpFile;
    // Tested on its own, since it is a single file that can lie outside the minidump folder.
    if (!kernelDump.empty() && fs::IsExists(kernelDump) == tuva::sOk) paths.push_back(kernelDump);

    FoundFiles dumps;
    // Windows writes these dumps for crashes of other software, too, so only those with a product
    // module in the fault stack are kept. The path is moved only after the test has read it.
    for (string16_t& path : paths)
        if (HasProductInFaultStack(path)) dumps.push_back({std::move(path), SystemCrashDump});
    return dumps;
}

// Answers false if the dump writer doesn't offer the function, so then no system dump is collected
// or recognized.
bool ReportFiles::HasProductInFaultStack(const string16_t& dump) const {
    auto* const tookPart =
        dump_writer::Find<dump_writer::HasAnyModuleInDumpFaultStack>("HasAnyModuleInDumpFaultStack");
    if (!tookPart) return false;
    std::vector<const char*> modules;
    // The pointers borrow the strings in `settings_`, which must stay unchanged during the call.
    for (const tuva::string8_t& module : settings_.productModules) modules.push_back(module.c_str());
    return tookPart(dump.c_str(), modules.data(), static_cast<std::uint32_t>(modules.size()));
}

// Judges by type, folder and name, and for system dumps also by the fault stack, but not by size
// or time. The parent path must equal the folder, so files in its subfolders are refused.
bool ReportFiles::IsReportFile(const ReportFileInfo& file) const {
    const std::u16string_view name = fs::GetFileName(file.path);
    const auto isIn = [&](const string16_t& folder) {
        return !folder.empty() && fs::EqualPaths(fs::GetParentPath(file.path), folder);
    };
    // The cheap path tests come first, so the fault stack is only examined for a file that lies
    // where system dumps are expected.
    if (file.type == SystemCrashDump)
        return settings_.collectSystemDumps &&
               ((isIn(locations().minidumpFolder) && fs::MatchPathWithMask(name, kMinidumps)) ||
                fs::EqualPaths(file.path, locations().kernelDumpFile)) &&
               HasProductInFaultStack(file.path);
    // Match needs a place for its findings, but only its answer counts here.
    FoundReportFile found;
    return isIn(locations().dumpRoot) &&
           std::ranges::any_of(SelectMatchers(matchers_, file.type),
                               [&](const auto& matcher) { return matcher->Match(name, found); });
}

// Renames only files of type Dump whose name yields a process ID. Each has its own guard, so an
// exception for one dump doesn't stop the others.
void ReportFiles::RenameNewCrashDumps(FoundFiles& files) const {
    for (FoundReportFile& file : files) {
        const auto pid = file.type == Dump ? GetRawDumpProcessId(fs::GetFileName(file.path)) : std::nullopt;
        // Users can set file times that no calendar date can express.
        if (pid) std::ignore = tuva::Guarded(tracer(), [&] { RenameCrashDump(file, *pid); });
    }
}

void ReportFiles::RenameCrashDump(FoundReportFile& dump, std::uint32_t pid) const {
    // Stays open until the end of the method. It shares deletion, which lets MoveFile rename the
    // dump while the handle is open.
    const Handle file = OpenFileForReadWrite(dump.path);  // fails while the dump is being written
    DateTime created, written;
    if (!file || Failed(ReadTimes(file, created, written))) return;

    // The statistics belong beside the dump, under its name plus ".stat", so both need the new
    // name to remain a pair. They are generated only if missing, and while the dump still has its
    // old name.
    const string16_t statPath = dump.path + u".stat";
    if (fs::IsExists(statPath) != tuva::sOk)
        if (auto* const generate =
                dump_writer::Find<dump_writer::GenerateStatisticsForDump>("GenerateStatisticsForDump"))
            std::ignore = generate(dump.path.c_str());

    // The new name stays in the same folder and combines the dump's tag with the process ID and
    // creation time.
    const string16_t newPath =
        fs::JoinPath(fs::GetParentPath(dump.path),
                     BuildCrashDumpName(settings_.naming->dumpPrefix, dump.tag + u".full.dmp", pid, created));
    // An empty handle means that the statistics are missing, are behind a link or can't be opened.
    // Then only the dump is renamed.
    const Handle statistics = OpenFileForReadWrite(statPath);
    const bool statRenamed = statistics && Succeeded(fs::MoveFile(statPath, newPath + u".stat"));
    // On failure, the entry keeps its old path and can still be collected under it.
    if (Failed(fs::MoveFile(dump.path, newPath))) return;
    TUVA_TRACE(tracer(), 700) << "Successfully renamed " << dump.path << " to " << newPath
                              << ", stat generated " << statRenamed;
    dump.path = newPath;
}

// Size and times come from one handle, so they describe the same file even if another one takes
// over the path meanwhile. The fields of `file` are complete only if this returns true.
bool ReportFiles::FilterReportFile(const FoundReportFile& found, DateTime since,
                                   CollectedReportFile& file) const {
    Handle handle;
    result_t result = OpenToAsk(found.path, handle);
    if (Succeeded(result)) result = ReadSize(handle, file.size);
    if (Failed(TraceFailure(tracer(), result, "GetFileSize(filePath, fileSize)"))) return false;
    if (file.size < MinimumSize(found.type)) {
        TUVA_TRACE(tracer(), 500) << "Skip " << found.path << " - size = " << file.size;
        return false;
    }
    if (result = ReadTimes(handle, file.createTime, file.modifyTime); Failed(result)) {
        TUVA_TRACE(tracer(), 300) << __FILE__ << ":" << __LINE__
                                  << "(GetFileTime(filePath, createTime, modifyTime, accessTime)),"
                                     "(TUVA_SUCCEEDED(_result)) failed: result = "
                                  << result << " " << found.path;
        return false;
    }
    // A file written exactly at `since` passes.
    if (file.modifyTime < since) {
        TUVA_TRACE(tracer(), 700) << "File " << found.path << " is too old, skip";
        return false;
    }
    TUVA_TRACE(tracer(), 700) << "Found file " << found.path;
    file.type = found.type;
    file.path = found.path;
    file.packedSize = EstimatePackedSize(found.type, file.size);
    file.tag = found.tag;
    file.tagValue = found.tagValue;
    return true;
}

// An installation on 10 March with the default of 7 days gives 3 March.
DateTime ReportFiles::GetReportFilesMinTime() const {
    const DateTime installed = tuva::GetInstallTime(environment_.get());
    return tuva::Expect(tracer(), installed.IsValid(), "!installDate.empty()")
               ? DaysBefore(installed, retentionDays())
               : kBeforeAllFiles;
}

// The file is deleted whether or not it held two lines, so malformed statistics aren't read again.
// A failed deletion doesn't change the result.
bool ReportFiles::LoadCrashStatistics(const string16_t& statPath, string16_t& process,
                                      string16_t& module) const {
    Handle file;
    const result_t opened = fs::OpenFileWithoutLinks(
        statPath, winapi::GENERIC_READ, winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE, 0, file);
    if (Failed(opened)) {
        // Our own check for links sets no system error.
        const auto error =
            opened == tuva::eAccessDenied ? winapi::ERROR_ACCESS_DENIED : winapi::GetLastError();
        TUVA_TRACE(tracer(), 500) << "Can't open crash statistics " << statPath << ", err = " << error;
        return false;
    }
    const bool loaded = ReadTwoLines(file, process, module);
    // Must come before the deletion. This handle doesn't share deletion, so opening the file again
    // to delete it would fail.
    std::ignore = file.Close();
    std::ignore = DeleteFileWithoutLinks(statPath, tracer());
    if (!loaded) {
        TUVA_TRACE(tracer(), 500) << "Load crash statistics from " << statPath << " failed";
    }
    return loaded;
}

// --- Removing files -----------------------------------------------------------------------------------

result_t ReportFiles::DeleteReportFile(const string16_t& path) const {
    const result_t result = DeleteFileWithoutLinks(path, tracer());
    TUVA_TRACE(tracer(), 700) << "Removed file [" << path << "] with result "
                              << tuva::trace::WriteHex32{Code(result)};
    return result;
}

// Goes on after a failure, so one locked file doesn't protect the others. The list is complete
// before the first deletion. It covers only the dump folder, not the places where Windows keeps
// system dumps.
result_t ReportFiles::RemoveOldReportFiles(
    const std::function<bool(const FoundReportFile&)>& shouldRemove) const {
    result_t lastFailure = tuva::sOk;
    for (const FoundReportFile& file : EnumerateFolder(locations().dumpRoot, matchers_)) {
        if (!shouldRemove(file)) continue;
        if (const result_t result = DeleteReportFile(file.path); Failed(result)) lastFailure = result;
    }
    return lastFailure;
}

// A file that can't be opened, or whose times can't be read, counts as not old, so a caller that
// relies on this keeps it.
bool ReportFiles::IsOlderThanRetention(const FoundReportFile& file) const {
    Handle handle;
    DateTime created, written;
    return Succeeded(OpenToAsk(file.path, handle)) && Succeeded(ReadTimes(handle, created, written)) &&
           written < DaysBefore(DateTime::Now(), retentionDays());
}

void ReportFiles::CleanupTraces() const {
    const auto setting = [&](std::u16string_view name, std::uint32_t otherwise) {
        return tuva::GetEnvironmentValue(environment_.get(), name, otherwise);
    };
    // Does nothing unless the environment turns it on.
    if (setting(u"CleanupTraces", 0) == 0) return;
    TUVA_TRACE(tracer(), 700) << "Cleanup traces...";
    // Empty traces aren't in this list, because the filter demands at least one byte.
    CollectedFiles traces = CollectReportFiles(Trace, kBeforeAllFiles);
    const DateTime threshold = DaysBefore(DateTime::Now(), setting(u"CleanupTracesThresholdDays", 1));
    // Only traces that were really deleted leave the list. An old one that can't be deleted still
    // takes up space, so it must count towards the total below.
    std::erase_if(traces, [&](const CollectedReportFile& trace) {
        return trace.modifyTime <= threshold && Succeeded(DeleteReportFile(trace.path));
    });
    // 0 means no limit. The value is widened to 64 bits before the shift, because in 32 bits 4 <<
    // 30 would become 0.
    if (const std::uint64_t gigabytes = setting(u"CleanupTracesTotalSizeLimitGb", 0))
        LimitTotalSize(std::move(traces), gigabytes << 30);
}

// Keeps the newest traces that fit.
void ReportFiles::LimitTotalSize(CollectedFiles traces, std::uint64_t limit) const {
    std::ranges::stable_sort(traces, std::greater(), &CollectedReportFile::modifyTime);
    std::uint64_t total = 0;
    for (const CollectedReportFile& trace : traces) {
        // Reaching the limit is already too much. With a limit of 10 and sizes 6, 5 and 3 from
        // newest to oldest, 6 stays, 6 + 5 = 11 is deleted and 6 + 3 = 9 stays. A small old trace
        // can thus outlive a larger newer one.
        if (total + trace.size >= limit) {
            TUVA_TRACE(tracer(), 700)
                << "Total traces size " << total + trace.size << " bytes reached limit of " << limit
                << " bytes, remove file " << trace.path;
            // If the deletion fails, the trace still takes up space and is added to the total.
            if (Succeeded(DeleteReportFile(trace.path))) continue;
        }
        total += trace.size;
    }
}

}  // namespace bl::error_reports
