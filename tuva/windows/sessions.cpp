#include "tuva/windows/sessions.h"

#include <memory>
#include <span>

#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/windows_error.h"
#include "winapi/sessions.h"

namespace tuva::windows {
namespace {

struct WtsDeleter {
    void operator()(void* memory) const { winapi::WTSFreeMemory(memory); }
};
template <class T>
using WtsPtr = std::unique_ptr<T, WtsDeleter>;

bool IsShell(const winapi::WCHAR* process) {
    const std::u16string_view name = filesystem::GetFileName(process);
    return text::EqualsIgnoreCase(name, u"explorer.exe") || text::EqualsIgnoreCase(name, u"userinit.exe");
}

result_t OpenShellToken(std::uint32_t session, AccessToken& token) {
    winapi::WTS_PROCESS_INFOW* list = nullptr;
    winapi::DWORD count = 0;
    if (!winapi::WTSEnumerateProcessesW(winapi::WTS_CURRENT_SERVER_HANDLE, 0, 1, &list, &count))
        return ResultCodeFromLastError();
    const WtsPtr<winapi::WTS_PROCESS_INFOW> holder(list);
    for (const auto& process : std::span(list, count)) {
        if (process.SessionId == session && process.pProcessName && IsShell(process.pProcessName) &&
            Succeeded(OpenProcessTokenById(process.ProcessId, token)))
            return sOk;
    }
    return ResultCodeFromSystemError(winapi::ERROR_NO_TOKEN);
}

}  // namespace

bool IsSessionActive(std::uint32_t session) {
    winapi::WCHAR* state = nullptr;
    winapi::DWORD size = 0;
    if (!winapi::WTSQuerySessionInformationW(winapi::WTS_CURRENT_SERVER_HANDLE, session,
                                             winapi::WTSConnectState, &state, &size))
        return false;
    const WtsPtr<winapi::WCHAR> holder(state);
    return size >= sizeof(winapi::WTS_CONNECTSTATE_CLASS) &&
           *reinterpret_cast<const winapi::WTS_CONNECTSTATE_CLASS*>(state) == winapi::WTSActive;
}

result_t GetSessionUserToken(std::uint32_t session, AccessToken& token) {
    winapi::HANDLE opened{};
    if (winapi::WTSQueryUserToken(session, &opened)) {
        token = AccessToken(opened);
        return sOk;
    }
    const winapi::DWORD error = winapi::GetLastError();
    return error == winapi::ERROR_INSUFFICIENT_BUFFER ? OpenShellToken(session, token)
                                                      : ResultCodeFromSystemError(error);
}

}  // namespace tuva::windows
