#include "tuva/windows/user_process.h"

#include "winapi/processes.h"
#include "winapi/security.h"

namespace tuva::windows {

using namespace winapi;

DWORD MakePrimaryToken(HANDLE token, Handle& primary) {
    const BOOL made = DuplicateTokenEx(token, TOKEN_ASSIGN_PRIMARY | TOKEN_DUPLICATE | TOKEN_QUERY, nullptr,
                                       SecurityImpersonation, TokenPrimary, primary.Put());
    return made ? ERROR_SUCCESS : GetLastError();
}

DWORD StartOnUsersDesktop(const Handle& primaryToken, const string16_t& application, string16_t commandLine,
                          const EnvironmentBlock& environment, DWORD flags, Handle& process) {
    string16_t block = environment.Build();
    char16_t desktop[] = u"winsta0\\default";
    const STARTUPINFOW startup{.cb = sizeof(startup), .lpDesktop = desktop};
    PROCESS_INFORMATION started{};
    if (!CreateProcessAsUserW(primaryToken.get(), application.c_str(), commandLine.data(), nullptr, nullptr,
                              FALSE, flags | CREATE_UNICODE_ENVIRONMENT, block.data(), nullptr, &startup,
                              &started))
        return GetLastError();
    const Handle thread(started.hThread);
    process = Handle(started.hProcess);
    return ERROR_SUCCESS;
}

}  // namespace tuva::windows
