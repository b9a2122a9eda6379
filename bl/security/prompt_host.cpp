#include "prompt_host.h"

#include "bl/core/product_info.h"
#include "bl/crypto/operation.h"
#include "tuva/command_line.h"
#include "tuva/host/authentication_services.h"
#include "tuva/paths.h"
#include "tuva/windows/library.h"
#include "tuva/windows/windows_error.h"
#include "winapi/processes.h"
#include "winapi/system.h"

namespace huxwend_common::secure_desktop {
namespace {

using namespace winapi;
using tuva::windows::Handle;
using windows_helpers::CheckWindows;

constexpr DWORD kTimeToEnd = 10'000;  // ms
constexpr UINT kTerminated = 0xFFFFFFFF;

tuva::string16_t GetHostPath() {
    tuva::string16_t module;
    tuva::Check(tuva::windows::GetOwnFileName(module));
    return tuva::filesystem::JoinPath(tuva::filesystem::GetParentPath(module),
                                      product_info::GetProductInfo().uiExecutable);
}

Handle CreateFailSafeToken(const tuva::windows::AccessToken& caller, DWORD userSessionId) {
    Handle token;
    CheckWindows(DuplicateTokenEx(caller.get(), TOKEN_ASSIGN_PRIMARY | TOKEN_DUPLICATE | TOKEN_QUERY, nullptr,
                                  SecurityImpersonation, TokenPrimary, token.Put()),
                 "::DuplicateTokenEx( context.GetHandle(), (0x0008) | (0x0002) | (0x0001), 0, "
                 "SecurityImpersonation, TokenPrimary, &hSessionTokenCorrectPermissions)");
    // This fails for lack of access rights, but the token belongs to that session anyway.
    SetTokenInformation(token.get(), TokenSessionId, &userSessionId, sizeof(userSessionId));
    return token;
}

}  // namespace

PromptHostProgram::PromptHostProgram(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
    : locator_(locator),
      tracer_(tracer),
      path_(GetHostPath()),
      commandLine_(tuva::BuildCommandLine(path_, {u"-securedesktop"})) {}

PromptHostProgram::Process PromptHostProgram::CreateHostProcess(const tuva::windows::AccessToken& caller,
                                                                std::uint32_t userSessionId,
                                                                std::uint32_t& processId) const {
    const Operation operation(tracer_, kSessionsManager, __func__);
    operation.Trace("call");
    Handle service;
    CheckWindows(
        OpenProcessToken(GetCurrentProcess(), TOKEN_ALL_ACCESS, service.Put()),
        "OpenProcessToken(GetCurrentProcess(), (((0x000F0000L) | (0x0001) | (0x0002) | (0x0004) | "
        "(0x0008) | (0x0010) | (0x0020) | (0x0040) | (0x0080) ) | (0x0100) ), &currentProcessToken)");
    const Handle token = GetSystemMetrics(SM_CLEANBOOT) == 0
                             ? CreateSecureDesktopProcessToken(service.get(), userSessionId)
                             : CreateFailSafeToken(caller, userSessionId);
    void* environment = nullptr;
    CheckWindows(CreateEnvironmentBlock(&environment, service.get(), FALSE),
                 "::CreateEnvironmentBlock(&pEnv, currentProcessToken, 0)");
    const std::unique_ptr<void, decltype(&DestroyEnvironmentBlock)> owner(environment,
                                                                          &DestroyEnvironmentBlock);

    char16_t desktop[] = u"winsta0\\default";
    const STARTUPINFOW startup{.cb = sizeof(startup), .lpDesktop = desktop};
    tuva::string16_t commandLine = commandLine_;
    PROCESS_INFORMATION started{};
    if (!CreateProcessAsUserW(token.get(), path_.c_str(), commandLine.data(), nullptr, nullptr, FALSE,
                              CREATE_SUSPENDED | CREATE_UNICODE_ENVIRONMENT, environment, nullptr, &startup,
                              &started))
        throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromLastError());
    Process process(started.hProcess);
    Resume(process, Handle(started.hThread), started.dwProcessId);
    processId = started.dwProcessId;
    operation.Trace("host created: pid = ", processId);
    return process;
}

void PromptHostProgram::Resume(const Process& process, const Handle& thread, std::uint32_t processId) const
    try {
    std::ignore = tuva::Get<tuva::IProductExtensions>(locator_)->OnPromptHostStarted(processId);
    if (ResumeThread(thread.get()) == 0xFFFFFFFF)
        throw tuva::ResultCodeException(tuva::windows::ResultCodeFromLastError());
} catch (...) {
    TerminateProcess(process.get(), kTerminated);  // else it stays suspended forever
    throw;
}

// Uses the service's identity without its privileges, so that the user's programs can't access the process.
Handle PromptHostProgram::CreateSecureDesktopProcessToken(HANDLE serviceToken,
                                                          std::uint32_t userSessionId) const {
    Operation(tracer_, kSessionsManager, __func__).Trace("userSessionId = ", userSessionId);
    Handle token;
    CheckWindows(CreateRestrictedToken(serviceToken, DISABLE_MAX_PRIVILEGE, 0, nullptr, 0, nullptr, 0,
                                       nullptr, token.Put()),
                 "CreateRestrictedToken(currentProcessToken, 0x1, 0, 0, 0, 0, 0, 0, &restrictedToken)");
    CheckWindows(SetTokenInformation(token.get(), TokenSessionId, &userSessionId, sizeof(userSessionId)),
                 "SetTokenInformation(restrictedToken, TokenSessionId, &sessionId, sizeof(sessionId))");
    return token;
}

void PromptHostProgram::CloseHostProcess(const Process& process) const noexcept {
    const ScopedOperation operation(tracer_, kSessionsManager, __func__);
    operation.Trace("process handle = ", tuva::trace::WriteHex64{static_cast<std::uint64_t>(process.get())});
    if (process.Wait(kTimeToEnd) != tuva::sOk) TerminateProcess(process.get(), kTerminated);
}

}  // namespace huxwend_common::secure_desktop
