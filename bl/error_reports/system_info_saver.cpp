// Runs the product's tool that describes the machine, and adds the versions of the product's files.
#include "bl/core/logic.h"
#include "bl/error_reports/system_info.h"
#include "report_folders.h"
#include "tuva/expect.h"
#include "tuva/guid.h"
#include "tuva/paths.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/version_info.h"
#include "winapi/processes.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace product_platform;
using error_reporting::ISystemInfoSaver;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;
using StopQuery = std::function<bool()>;

constexpr char16_t kTool[] = u"syx.exe";
// The product is computed as an int, 1,800,000, which is well inside its range, and only then
// widened.
constexpr std::uint64_t kLongestRunMs = 30 * 60 * 1000;
// A stop request is noticed at the end of a step, so it can take about a second to act on it.
constexpr std::uint32_t kStepMs = 1000;
// This exit code isn't read back here: after a termination AwaitTool returns a failure, and the
// caller leaves before it asks for the exit code.
constexpr winapi::UINT kKilled = 0xFFFFFFFF;

string8_t Format(const tuva::Version& version) {
    string8_t text = tuva::ToString(version.Major) + "." + tuva::ToString(version.Minor) + "." +
                     tuva::ToString(version.Build);
    if (version.Compilation != 0xFFFFFFFF) text += "." + tuva::ToString(version.Compilation);
    return text;
}

class SystemInfoSaverLogic final : public Logic<SystemInfoSaverLogic, Publishes<ISystemInfoSaver>> {
public:
    static constexpr tuva::ClassId kClassId{0x4F86EAF8};
    static constexpr char kName[] = "SystemInfoSaverLogic";
    using Logic::Logic;

    // The tool writes to a temporary file, the list of versions is appended there, and the
    // finished file is moved to resultPath. A failed or stopped run therefore leaves nothing at
    // resultPath.
    result_t SaveSystemInfo(std::u16string_view resultPath, std::uint32_t level,
                            const StopQuery& needToStop) override {
        return Guarded([&] {
            string16_t base;
            tuva::Check(GetTemporaryFolder(base));
            base = fs::JoinPath(
                base, tuva::text::Cast<string16_t>(tuva::FormatGuidBraced(tuva::NewGuid())) + u"_~sysinfo");
            // The tool receives the name without an extension, and its output is expected at that
            // name with ".txt".
            const string16_t text = base + u".txt";
            // After a successful move, this file no longer exists.
            const tuva::AtScopeEnd cleanUp([&] { std::ignore = fs::DeleteFile(text); });

            const string16_t productExePath = fs::JoinPath(Expand(u"%ProductFolder%"), kTool);
            // The command line repeats the program's path as its first argument, in quotes,
            // because the folder's name can contain spaces.
            const string16_t productArguments = u"\"" + productExePath + u"\" SYXLAUNCH /filename=\"" + base +
                                                u"\" /eula=1 /l=" + tuva::ToString16(level);
            result_t result =
                TUVA_TRY(tracer(), RunSyxAndWaitForCompletion(productExePath, productArguments, needToStop));
            // Whatever the tool has written so far is deleted by cleanUp.
            if (Failed(result)) return result;
            AppendProductFilesInfo(text);
            result = fs::MoveFile(text, resultPath);
            if (Failed(result)) {
                TUVA_TRACE(tracer(), 300)
                    << "Failed to rename SYX result from " << text << " to " << resultPath << " : " << result;
            }
            return result;
        });
    }

private:
    string16_t Expand(std::u16string_view name) const {
        return tuva::GetEnvironmentString(context().environment.get(), name);
    }

    // The arguments are taken by value because CreateProcessW may write to the buffer of its
    // command line, so it needs a modifiable copy.
    result_t RunSyxAndWaitForCompletion(const string16_t& exePath, string16_t arguments,
                                        const StopQuery& needToStop) const {
        TUVA_TRACE(tracer(), 700) << "SYX exe path: [" << exePath << "], arguments: [" << arguments << "]";
        const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
        winapi::PROCESS_INFORMATION started{};
        if (!winapi::CreateProcessW(exePath.c_str(), arguments.data(), nullptr, nullptr, winapi::FALSE, 0,
                                    nullptr, nullptr, &startup, &started))
            return TUVA_TRY(tracer(), tuva::windows::ResultCodeFromLastError());
        // Both handles belong to this function from here on, so each later return closes them.
        // Closing the process handle doesn't end the tool, which is why AwaitTool terminates it on
        // a timeout or a stop.
        const tuva::windows::Handle thread(started.hThread);
        const tuva::windows::WaitableHandle process(started.hProcess);
        TUVA_TRACE(tracer(), 700) << "SYX started successfully";

        const result_t waited = AwaitTool(process, needToStop);
        if (Failed(waited)) return waited;
        winapi::DWORD exitCode = 0;
        // The exit code is final here, because AwaitTool succeeds only after the process has
        // ended.
        if (!winapi::GetExitCodeProcess(process.get(), &exitCode)) {
            std::ignore = TraceFailure(tracer(), tuva::windows::ResultCodeFromLastError(),
                                       "::GetExitCodeProcess(process, &exitCode)");
            return tuva::eUnexpected;
        }
        if (exitCode == 0) {
            TUVA_TRACE(tracer(), 700) << "SYX exited normally";
            return tuva::sOk;
        }
        TUVA_TRACE(tracer(), 300) << "SYX exited with code " << exitCode;
        return tuva::eUnspecifiedError;
    }

    // Waits in steps of kStepMs, so that the deadline and needToStop are looked at between them.
    // Termination is asynchronous, hence the second wait, which has no limit and is skipped if the
    // tool couldn't be terminated.
    result_t AwaitTool(const tuva::windows::WaitableHandle& process, const StopQuery& needToStop) const {
        const std::uint64_t deadline = MonotonicNowMs() + kLongestRunMs;
        for (;;) {
            const result_t waitResult = TUVA_TRY(tracer(), process.Wait(kStepMs));
            // sFalse means that the step has passed and the tool still runs. Success and errors
            // both end the loop.
            if (waitResult != tuva::sFalse) return waitResult;
            // The deadline is checked first: if it has passed, needToStop isn't called, and the
            // result is a timeout even if a stop was requested as well.
            const bool late = MonotonicNowMs() >= deadline;
            if (!late && !(needToStop && needToStop())) continue;

            TUVA_TRACE(tracer(), 300)
                << (late ? "SYX execution timeout occured" : "SYX execution interrupted");
            // The tool's output can't be deleted while the tool runs.
            if (winapi::TerminateProcess(process.get(), kKilled)) std::ignore = process.Wait();
            return late ? tuva::eOperationTimeout : tuva::eOperationCancelled;
        }
    }

    // The list is an addition: if the file can't be opened, the tool's output is still delivered
    // without it, and the result of the write is ignored.
    void AppendProductFilesInfo(const string16_t& path) const {
        tuva::InterfacePtr<tuva::IIO> file;
        // The position moves to the end so that the tool's text is kept. OpenAlways creates the
        // file if the tool has left none.
        const bool isOpen =
            Succeeded(fs::File::Open(path, fs::kWrite | fs::kShareRead, fs::Disposition::OpenAlways, file)) &&
            Succeeded(file->Seek(tuva::SeekOrigin::End, 0, nullptr));
        if (!tuva::Expect(tracer(), isOpen, "fileStream.is_open()")) return;

        string8_t list = "\r\n<ProductFilesInfo>\r\n";
        const Paths modules{u"*.dll", u"*.exe", u"*.mbx", u"*.ozp"};
        AppendFolder(Expand(u"%ProductFolder%"), modules, list);
        // The masks end with an asterisk here, so names that continue after the extension, such as
        // "a.dll.1", are listed too.
        AppendFolder(Expand(u"%Bases%"), {u"*.dll*", u"*.exe*", u"*.mbx*", u"*.ozp*"}, list);
        AppendFolder(Expand(u"%Data%"), modules, list);
        list += "</ProductFilesInfo>\r\n";
        std::uint32_t written = 0;
        std::ignore = file->Write(list.data(), static_cast<std::uint32_t>(list.size()), written);
    }

    // Adds one line for each matching file whose two versions can be read. A folder that doesn't
    // exist adds nothing, and a file without versions is traced and skipped, so neither stops the
    // rest of the list.
    void AppendFolder(const string16_t& folderPath, const Paths& masks, string8_t& list) const {
        if (!TUVA_EXPECT(tracer(), tuva::sOk == tuva::filesystem::IsExists(folderPath))) return;
        for (const string16_t& path : FindFilesRecursive(folderPath, masks)) {
            tuva::Version file, product;
            if (Failed(TUVA_TRY(tracer(), GetFileVersion(path, file))) ||
                Failed(TUVA_TRY(tracer(), GetFixedProductVersion(path, product)))) {
                TUVA_TRACE(tracer(), 300) << "File: " << path;
                continue;
            }
            list += tuva::text::Utf16ToUtf8(path) + "\tFile Version: " + Format(file) +
                    " Product Version: " + Format(product) + "\r\n";
        }
    }
};

}  // namespace

// A const object at namespace scope has internal linkage by default. The extern makes the record
// visible to other translation units.
extern const LogicRegistryRecord kSystemInfoSaver = LogicRegistryRecord::Of<SystemInfoSaverLogic>();

}  // namespace bl::error_reports
