/*
 * Runs the console commands that list, fake, check, send and pack report files. The product
 * answers through callback objects, so a long operation is started first and then waited for, with
 * a limit: GetFiles waits for a Listing, and Send waits for a Sending. Findings serves both the
 * check command and the check at the start of the user interface, and its counter and flag tell
 * the command what has happened. Sending and packing share Send and differ in the call that starts
 * them.
 */
#include "commands.h"

#include <condition_variable>
#include <future>
#include <mutex>

#include "bl/error_reports/error_reports.h"
#include "host/console/console.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/support/trace_name.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace host::error_reports {
namespace {

using namespace error_reporting;
using tuva::result_t;
using tuva::string16_t;
using Files = tuva::vector_t<ReportFileInfo>;

// Bounds the wait for a list, for the next sign of progress, and for a check to settle.
constexpr std::chrono::seconds kPatience{30};

tuva::InterfacePtr<IErrorReports> Reports(Console& console) {
    return tuva::Get<IErrorReports>(*console.host.locator);
}

std::string Describe(const ReportFileInfo& file) {
    using namespace report_file_type;
    std::string kind = file.type == Dump                ? "dump"
                       : file.type == SystemCrashDump   ? "system dump"
                       : file.type == ReportArchiveFile ? "archive"
                       : file.type == DumpWriterLog     ? "log"
                                                        : "trace";
    // The column is as wide as the longest kind, "system dump" with 11 characters, plus two
    // spaces, so the file names line up.
    kind.resize(13, ' ');
    return kind + Narrow(tuva::filesystem::GetFileName(file.path)) + ", " + std::to_string(file.size) +
           " bytes";
}

// Receives the list of files. If listing fails, it is released without a call, and the answer is
// `std::nullopt`.
class Listing final : public tuva::Implements<IReportFilesCallback> {
public:
    explicit Listing(std::promise<std::optional<Files>> answer) : answer_(std::move(answer)) {}
    // The only place that sets the promise, so it is set exactly once, whether or not a list came.
    // The waiting side therefore gets its answer only when the last reference is gone.
    ~Listing() { answer_.set_value(std::move(files_)); }

    result_t OnReportFiles(ReportFilesKind, const Files& files) override { return files_ = files, tuva::sOk; }

private:
    std::promise<std::optional<Files>> answer_;
    std::optional<Files> files_;
};

// Shows the progress of sending.
class Sending final : public tuva::Implements<ISendReportsCallback> {
public:
    explicit Sending(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    result_t OnSendStageChanged(SendStage stage) override {
        // The stage is the index, so the order must follow SendStage, and a new stage needs a name
        // here.
        constexpr const char* kNames[] = {"Done",    "Preparing", "Collecting system information",
                                          "Packing", "Sending",   "Stopped"};
        return Tell(kNames[static_cast<std::size_t>(stage)]);
    }
    result_t OnSendProgress(std::uint32_t percent) override {
        return Tell("  " + std::to_string(percent) + "%");
    }
    result_t OnSendResult(SendResult result) override {
        std::scoped_lock lock(mutex_);
        result_ = result;
        changed_.notify_all();
        return tuva::sOk;
    }

    // Returns `std::nullopt` if there is no progress for `kPatience`.
    std::optional<SendResult> Await() {
        std::unique_lock lock(mutex_);
        // A new line restarts the patience. known starts at -1, so the first round waits even
        // though told_ is 0. If a line makes told_ 1, the loop goes on with known at 1; if nothing
        // follows, the two stay equal and the loop ends without a result.
        for (int known = -1; !result_ && known != told_;) {
            known = told_;
            changed_.wait_for(lock, kPatience, [&] { return result_ || known != told_; });
        }
        return result_;
    }

private:
    result_t Tell(const std::string& line) {
        // Speaks before taking the lock, so slow output doesn't hold up Await or OnSendResult.
        voice_->Say(line);
        std::scoped_lock lock(mutex_);
        ++told_;
        changed_.notify_all();
        return tuva::sOk;
    }

    // Shared, so that a late callback can still speak after the command has given up waiting.
    const std::shared_ptr<Voice> voice_;
    std::mutex mutex_;  // guards the members below
    std::condition_variable changed_;
    int told_ = 0;  // number of progress lines
    std::optional<SendResult> result_;
};

// Shows the results of checks for crashes, which may run later. Marks them as shown, so that they aren't
// reported again.
class Findings final : public tuva::Implements<IErrorReportingEvents, IReportFilesCallback> {
public:
    explicit Findings(Console& console) : voice_(console.voice), locator_(console.host.locator) {
        tuva::Check(tuva::Get<IErrorReportingEventsSubscription>(*locator_)->Subscribe(this));
    }

    result_t OnNewDump(const string16_t& process, const string16_t& module, bool kernelDump,
                       tuva::DateTime) override {
        voice_->Show(kernelDump ? "Windows has crashed."
                                : Narrow(process) + " has crashed in " + Narrow(module) + ".");
        return tuva::sOk;
    }
    result_t OnNewDumpsChecked(bool found) override {
        // The exchange reads and clears the flag in one step, so one request gives at most one
        // such message. It runs before found is tested, so a check with findings also uses up the
        // request.
        if (isAwaited.exchange(false) && !found) voice_->Show("No new crash dumps.");
        // Counted after the message, so a command that sees the new count knows that the message
        // has been passed on.
        ++checks;
        return tuva::sOk;
    }
    result_t OnReportFiles(ReportFilesKind, const Files& files) override {
        voice_->Show("Files waiting to be reported: " + std::to_string(files.size()) + ".");
        return tuva::Get<IErrorReports>(*locator_)->MarkReportFilesShown();
    }

    std::atomic<int> checks = 0;
    std::atomic<bool> isAwaited = false;  // the user asked, so also report that nothing was found

private:
    const std::shared_ptr<Voice> voice_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

// Returns an ID that no file name in the folder contains, so that earlier crashes keep their files.
std::uint32_t UnusedProcessId(const string16_t& folder) {
    std::vector<string16_t> paths;
    std::ignore = tuva::filesystem::CollectFiles(nullptr, folder, paths);
    for (std::uint32_t id = 1234;; id += 4) {
        // Matches the ID before a dot, as in "qmx.exe.1234.dmp". If such a file exists, 1238 is
        // tried next. A longer number that ends in the same digits also matches, which only skips
        // an ID.
        const string16_t mask = u"*" + tuva::ToString16(id) + u".*";
        const auto isOfIt = [&](const string16_t& path) {
            return tuva::filesystem::MatchPathWithMask(path, mask);
        };
        if (std::ranges::none_of(paths, isOfIt)) return id;
    }
}

Files GetFiles(Console& console) {
    std::promise<std::optional<Files>> promise;
    auto answer = promise.get_future();
    // The temporary reference ends with this statement. Kept in a variable, it would hold back the
    // destructor of Listing, and the wait below would run into its limit.
    Require(Reports(console)->GetReportFiles(tuva::Make<Listing>(std::move(promise)).get()));
    Require(answer.wait_for(kPatience) == std::future_status::ready, "the product doesn't respond");
    std::optional<Files> files = answer.get();
    Require(files.has_value(), "the files can't be listed");
    return *std::move(files);
}

std::string WordFailure(SendResult result, bool isSent) {
    switch (result) {
        case SendResult::Canceled:
            return "sending was canceled";
        case SendResult::CantGetSystemInformation:
            return "the system information can't be collected";
        case SendResult::CantCreateZipArchive:
            return "the archive can't be created";
        case SendResult::CantSendInformationToFTP:
        case SendResult::CantSendInformationToFTPPathNotFound:
            return "the server rejects the files";
        case SendResult::ArchiveSizeLimitExceeded:
            return "the archive is too large";
        case SendResult::CantResolveProxy:
            return "the proxy can't be found";
        case SendResult::ProxyWrongCrendentials:
            return "the proxy rejects the login";
        case SendResult::OtherNetworkError:
            return "can't connect to the server";
        case SendResult::InsufficientDiskSpace:
            return "there isn't enough disk space";
        default:
            // isSent matters only here: packing writes a file, so its other failures aren't blamed
            // on sending.
            return isSent ? "the files couldn't be sent" : "the file can't be written";
    }
}

// Sends or packs all report files on behalf of the user.
void Send(Console& console, ErrorReportRequest request,
          const std::function<result_t(ISendReportsCallback* callback, const ErrorReportRequest& request,
                                       tuva::InterfacePtr<IOperationHandle>& handle)>& start,
          bool isSent = true) {
    request.files = GetFiles(console);
    request.shouldSendSystemInfo = true;
    const auto sending = tuva::Make<Sending>(console.voice);
    // Declared outside the call below, so the handle is held until the wait ends.
    tuva::InterfacePtr<IOperationHandle> handle;
    // Only the start runs in the user interface; the wait is outside, so the call is over while
    // the operation runs.
    console.ui.Call([&](auto&) {
        const result_t started = start(sending.get(), request, handle);
        Require(started != tuva::eAccessDenied, "access was denied");
        Require(started);
    });
    const std::optional<SendResult> result = sending->Await();
    Require(result.has_value(), "the server doesn't respond");
    Require(result == SendResult::Successful, WordFailure(*result, isSent));
    console.Say(GetName(*result));
}

}  // namespace

void CheckAtStartOfUi(Console& console) {
    // The window factory serves only as a signal that the user interface starts, so it returns no
    // window. The result is dropped, so a failed check doesn't stop the start. isAwaited isn't set
    // here, so a check without findings stays silent.
    console.ui.AddWindow([&console](auto) -> std::shared_ptr<void> {
        std::ignore = tuva::Guarded(console.host.tracer.get(), [&] {
            return Reports(console)->CheckNewDumps(&console.Get<Findings>());
        });
        return nullptr;
    });
}

void ListReports(Console& console, Arguments) {
    const Files files = GetFiles(console);
    if (files.empty()) console.Say("No report files.");
    for (const ReportFileInfo& file : files) console.Say(Describe(file));
}

void LeaveCrash(Console& console, Arguments) {
    tuva::IEnvironment* const environment = console.host.environment.get();
    const string16_t folder = tuva::GetEnvironmentString(environment, u"TraceRoot");
    Require(!folder.empty(), "the product has no trace folder");
    // One ID ties the dump, its statistics and the trace together as files of one crash.
    const std::uint32_t id = UnusedProcessId(folder);
    const string16_t dump = u"qmx.exe." + tuva::ToString16(id) + u".dmp";
    const string16_t trace = support::TraceName(environment, id) + u".log";

    winapi::Files& files = winapi::Machine::Current().files();
    files.Write(PathIn(folder, trace), "The service runs.\r\nAccess violation in bl_vesp.dll.\r\n");
    files.Write(PathIn(folder, dump + u".stat"), "qmx.exe\r\nbl_vesp.dll\r\n");
    // Replaces the first four zeros, so the size stays 4096 and the file starts with the signature
    // of a minidump.
    files.Write(PathIn(folder, dump), std::string(4096, '\0').replace(0, 4, "MDMP"));
    console.Say("A crash has left " + Narrow(dump) + " in " + Narrow(folder) + ".");
}

void CheckReports(Console& console, Arguments) {
    Findings& findings = console.Get<Findings>();
    // Read before the start, so that a check which finishes at once still counts.
    const int before = findings.checks;
    findings.isAwaited = true;
    const result_t result = Reports(console)->CheckNewDumps(&findings);
    if (result != tuva::sOk) findings.isAwaited = false;  // the user didn't ask for the next check
    Require(result);
    if (result == tuva::sFalse)
        return console.Say("The product doesn't check now: it is in silent mode or being set up.");
    console.host.Settle(kPatience);
    // An unchanged count means that the check is still pending. isAwaited then stays set, so its
    // late answer is shown even if nothing is found.
    if (findings.checks == before) console.Say("The check isn't finished: it needs Internet access.");
}

void SendReports(Console& console, Arguments arguments) {
    ErrorReportRequest request{.problemDescription = u"Sent from the console."};
    if (arguments.size() > 1) request.srfNumberOrTitle = Wide(arguments[1]);
    Send(console, request, [&](auto* callback, auto& files, auto& handle) {
        const auto reports = Reports(console);
        return arguments.size() > 1 ? reports->SendToSupport(callback, files, handle)
                                    : reports->SendReport(callback, files, handle);
    });
}

void PackReports(Console& console, Arguments arguments) {
    const string16_t path = Wide(arguments[1]);
    Require(tuva::filesystem::IsAbsolute(path), "expected a full path, such as C:\\Users\\User\\report.zip");
    Send(
        console, {},
        [&](auto* callback, auto& files, auto& handle) {
            return Reports(console)->PackReport(callback, files, path, handle);
        },
        /*isSent=*/false);
}

void PackTraces(Console& console, Arguments) {
    string16_t path;
    // This operation has no callback: the path is filled in when the call returns, so it can be
    // shown right after.
    console.ui.Call([&](auto&) {
        const result_t result = Reports(console)->CreateSupportTracesArchive({}, {}, path);
        Require(result != tuva::eUnknownException,
                "the archive can't be created on the desktop or protected from other users");
        Require(result != tuva::eUnspecifiedError, "some traces couldn't be packed");
        Require(result);
    });
    console.Say(Narrow(path));
}

}  // namespace host::error_reports
