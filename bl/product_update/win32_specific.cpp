#include "win32_specific.h"

#include <mutex>

#include "tuva/exception.h"
#include "tuva/windows/process.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/sessions.h"
#include "tuva/windows/user_process.h"
#include "winapi/flush.h"
#include "winapi/memory.h"
#include "winapi/open_files.h"
#include "winapi/process_id.h"
#include "winapi/processes.h"
#include "winapi/sync.h"
#include "winapi/system.h"

namespace bl::product_update::detail {

using namespace tuva;
using windows::Handle;
using windows::ResultCodeFromLastError;
using windows::ResultCodeFromSystemError;

namespace {

// Held until the process has inherited its variables, so that a concurrent start can't change them.
std::mutex variablesInUse;

result_t SetOwnVariables(const EnvironmentMap& variables) {
    for (const auto& [name, value] : variables)
        if (!winapi::SetEnvironmentVariableW(name.c_str(), value.c_str())) return ResultCodeFromLastError();
    return sOk;
}

SharedHandle MakeSharedHandle(winapi::HANDLE handle) {
    return std::make_shared<const Handle>(handle);
}

}  // namespace

result_t CreateProcessW(std::u16string_view program, std::u16string_view commandLine,
                        const EnvironmentMap& variables, std::uint32_t& processId, SharedHandle& process,
                        SharedHandle& thread) {
    const std::scoped_lock lock(variablesInUse);
    if (const result_t set = SetOwnVariables(variables); Failed(set)) return set;
    string16_t line(commandLine);
    const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
    winapi::PROCESS_INFORMATION started{};
    if (!winapi::CreateProcessW(string16_t(program).c_str(), line.data(), nullptr, nullptr, winapi::FALSE,
                                winapi::CREATE_SUSPENDED, nullptr, nullptr, &startup, &started))
        return ResultCodeFromLastError();
    process = MakeSharedHandle(started.hProcess);
    thread = MakeSharedHandle(started.hThread);
    processId = started.dwProcessId;
    return sOk;
}

result_t CreateInteractiveProcess(std::uint32_t session, std::u16string_view program,
                                  std::u16string_view commandLine, const EnvironmentMap& variables,
                                  std::uint32_t& processId, SharedHandle& process) {
    windows::AccessToken user;
    result_t result = TUVA_TRY(ModuleTracer(), windows::GetSessionUserToken(session, user));
    if (Failed(result)) return result;
    const std::scoped_lock lock(variablesInUse);
    result = SetOwnVariables(variables);
    if (Failed(result)) return result;
    return Guarded(ModuleTracer(), [&] {
        const windows::EnvironmentBlock environment(user.get(), true);
        Handle primary, started;
        winapi::DWORD error = windows::MakePrimaryToken(user.get(), primary);
        if (error == winapi::ERROR_SUCCESS)
            error = windows::StartOnUsersDesktop(primary, string16_t(program), string16_t(commandLine),
                                                 environment, 0, started);
        if (error != winapi::ERROR_SUCCESS) return ResultCodeFromSystemError(error);
        processId = winapi::GetProcessId(started.get());
        process = MakeSharedHandle(started.Detach());
        return sOk;
    });
}

result_t CreateRegistryKey(std::u16string_view path, bool protect) {
    windows::RegKey key;
    const result_t created = key.Create(winapi::HKEY_LOCAL_MACHINE, path, winapi::KEY_ALL_ACCESS);
    if (Failed(created) || !protect) return created;
    const auto everybody =
        security::SecurityAttributesForWellKnownSid(winapi::WinWorldSid, winapi::KEY_SET_VALUE, false);
    if (!everybody.get()) return ResultCodeFromLastError();
    const auto* const setters =
        static_cast<const winapi::SECURITY_DESCRIPTOR*>(everybody.get()->lpSecurityDescriptor)->Dacl;
    return ResultCodeFromSystemError(winapi::SetSecurityInfo(
        winapi::HANDLE{static_cast<std::uintptr_t>(key.get())}, winapi::SE_REGISTRY_KEY,
        winapi::DACL_SECURITY_INFORMATION, nullptr, nullptr, setters, nullptr));
}

void FlushRegistry(ITracer* tracer) {
    if (const result_t enabled = windows::EnableProcessPrivilege(u"SeIncreaseQuotaPrivilege");
        Failed(enabled)) {
        TUVA_TRACE(tracer, 300) << "FlushRegistry: Enable privilege failed, err: "
                                << trace::WriteHex32{Code(enabled)};
    }
    if (const winapi::LSTATUS error = winapi::RegFlushKey(winapi::HKEY_LOCAL_MACHINE))
        TUVA_TRACE(tracer, 300) << "FlushRegistry: FlushRegKey failed, err: " << error;
    constexpr auto kEmpty = static_cast<winapi::SIZE_T>(-1);
    if (!winapi::SetSystemFileCacheSize(kEmpty, kEmpty, 0)) {
        const winapi::DWORD error = winapi::GetLastError();
        TUVA_TRACE(tracer, 300) << "FlushRegistry: Flush system file cache failed, err: " << error;
    }
}

result_t CreateGlobalEvent(std::u16string_view name, Handle& event) {
    const auto systemOnly = security::SecurityAttributesForWellKnownSid(winapi::WinLocalSystemSid,
                                                                        winapi::EVENT_ALL_ACCESS, false);
    if (!systemOnly.get()) return ResultCodeFromLastError();
    event = Handle(
        winapi::CreateEventW(systemOnly.get(), winapi::FALSE, winapi::FALSE, string16_t(name).c_str()));
    return event ? sOk : ResultCodeFromLastError();
}

}  // namespace bl::product_update::detail
