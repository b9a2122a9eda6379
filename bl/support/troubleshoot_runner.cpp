#include "troubleshoot_runner.h"

#include <algorithm>

#include "bl/product/ui_theme.h"
#include "tuva/bool_text.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/process.h"
#include "tuva/windows/user_process.h"
#include "winapi/process_id.h"

namespace bl::support {
namespace {

using tuva::result_t;
using tuva::string16_t;
using tuva::windows::Handle;
using winapi::DWORD;

constexpr DWORD ERROR_ELEVATION_REQUIRED = 740;

string16_t QuotePath(const string16_t& text) {
    return text.empty() || text.front() == u'"' ? text : u'"' + text + u'"';
}

const char16_t* Word(bool value) {
    return value ? u"true" : u"false";
}

result_t GetProcessId(const Handle& process, std::uint32_t& id) {
    id = winapi::GetProcessId(process.get());
    return id != 0 ? tuva::sOk : tuva::windows::ResultCodeFromSystemError(winapi::GetLastError());
}

DWORD RunProcessAsUser(winapi::HANDLE user, const string16_t& application, const string16_t& commandLine,
                       bool withWindow, Handle& process) {
    const tuva::windows::EnvironmentBlock environment(user);
    Handle primary;
    if (const DWORD error = tuva::windows::MakePrimaryToken(user, primary)) return error;
    return StartOnUsersDesktop(primary, application, commandLine, environment,
                               withWindow ? 0 : winapi::CREATE_NO_WINDOW, process);
}

}  // namespace

string16_t TroubleshootRunner::InProductFolder(std::u16string_view name) const {
    string16_t path = tuva::GetEnvironmentString(environment_.get(), u"%ProductRoot%");
    tuva::Check(!path.empty());
    tuva::filesystem::PathAppend(path, name);
    return path;
}

bool TroubleshootRunner::FindExistingProcess() {
    return Succeeded(tuva::Guarded(tracer_.get(), [&] {
        Handle found;
        if (const result_t result = FindProcessByImagePath(GetExecutablePath(), found); Failed(result)) {
            TUVA_TRACE(tracer_.get(), 700) << "Failed to find existing troubleshoot process, winErr = "
                                           << tuva::trace::WriteHex64{Code(result)};
            return result;
        }
        process_ = std::make_shared<Handle>(std::move(found));
        std::uint32_t id = 0;
        tuva::Check(GetProcessId(*process_, id));
        TUVA_TRACE(tracer_.get(), 700) << "Existing troubleshoot process was found, pid is " << id;
        return tuva::sOk;
    }));
}

bool TroubleshootRunner::TroubleshooterExists() const {
    Handle found;
    const bool exists = Succeeded(FindProcessByImagePath(GetExecutablePath(), found)) && found;
    TUVA_TRACE(tracer_.get(), 700) << "Troubleshooter process exists: " << tuva::YesOrNo(exists);
    return exists;
}

bool TroubleshootRunner::IsAnotherInstanceRunning(std::uint32_t processId) const {
    auto others = tuva::windows::ListProcessesByImagePath(GetExecutablePath());
    std::erase(others, processId);
    TUVA_TRACE(tracer_.get(), 700) << "Another instance is running: " << tuva::YesOrNo(!others.empty());
    if (others.empty()) return false;
    TUVA_TRACE(tracer_.get(), 700) << "Another instance pid is " << static_cast<std::int32_t>(others.front());
    return true;
}

result_t TroubleshootRunner::ShowInitialScreen(const AccessToken& user) const {
    TUVA_TRACE(tracer_.get(), 700) << "Showing initial screen";
    const string16_t executable = GetExecutablePath();
    if (tuva::filesystem::IsExists(executable) != tuva::sOk ||
        tuva::filesystem::IsExists(GetLibraryPath()) != tuva::sOk) {
        TUVA_TRACE(tracer_.get(), 700) << "Can't find dll or exe";
        return tuva::eNotFound;
    }
    const string16_t commandLine = u"/c " + QuotePath(executable) + u" --launched-from-product-ui true";
    TUVA_TRACE(tracer_.get(), 700) << "Starting with commandline args " << commandLine;
    Handle process;
    const result_t result = tuva::windows::ResultCodeFromSystemError(
        RunProcessAsUser(user.get(), u"cmd.exe", commandLine, false, process));
    TUVA_TRACE(tracer_.get(), 700) << "Launch result: " << result;
    return result;
}

result_t TroubleshootRunner::StartTroubleshooter(const support_tools::SessionConfig& config,
                                                 const AccessToken& securityContext) {
    using namespace product_platform;
    string16_t localization, productType;
    result_t result =
        TUVA_TRY(tracer_.get(), environment_->ExpandEnvironmentVars(u"%Localization%", localization));
    if (Failed(result)) return result;
    result = TUVA_TRY(tracer_.get(), environment_->ExpandEnvironmentVars(u"%ProductType%", productType));
    if (Failed(result)) return result;
    const bool isDark = GetCurrentUiThemeMode(tracer_, securityContext) == UiThemeMode::Dark;

    const string16_t executablePath = GetExecutablePath();
    const string16_t cmdArgs = QuotePath(executablePath) + u" --record-screen-enabled " +
                               Word(config.recordingEnabled) + u" --product-type " + QuotePath(productType) +
                               u" --use-gdi " + Word(config.useGdiForRecording) + u" --run-syx " +
                               Word(config.runSyxAfterFinish) + u" --loc " + QuotePath(localization) +
                               (isDark ? u" --dark" : u"");
    Handle newProcessHandle;
    result = TUVA_TRY(tracer_.get(), Run(executablePath, cmdArgs, securityContext, newProcessHandle));
    if (Succeeded(result)) process_ = std::make_shared<Handle>(std::move(newProcessHandle));
    return result;
}

result_t TroubleshootRunner::Run(const string16_t& executable, const string16_t& commandLine,
                                 const AccessToken& user, Handle& process) const {
    TUVA_TRACE(tracer_.get(), 700) << "Starting " << executable << " with commandline args " << commandLine;
    const DWORD error = RunProcessAsUser(user.get(), executable, commandLine, true, process);
    if (error == ERROR_ELEVATION_REQUIRED) {
        TUVA_TRACE(tracer_.get(), 700) << "Elevation required for launching the process";
        return tuva::eAccessDenied;
    }
    if (error != 0)
        return TraceFailure(tracer_.get(), tuva::windows::ResultCodeFromSystemError(error),
                            "winResult.result()");
    std::uint32_t id = 0;
    if (const result_t result = GetProcessId(process, id); Failed(result))
        return TraceFailure(tracer_.get(), result, "tuva::windows::GetProcessId(processHandle, processId)");
    TUVA_TRACE(tracer_.get(), 700) << "Started troubleshoot process, pid is " << id;
    return tuva::sOk;
}

}  // namespace bl::support
