#include "tuva/token.h"

#include "tuva/exception.h"
#include "winapi/security.h"
#include "winapi/sync.h"

namespace tuva::windows {

RevertToSelfScope::RevertToSelfScope() {
    constexpr winapi::DWORD kImpersonateAndQuery = 0x000C;
    if (!winapi::OpenThreadToken(winapi::GetCurrentThread(), kImpersonateAndQuery, winapi::TRUE,
                                 token_.Put())) {
        if (winapi::GetLastError() == winapi::ERROR_NO_TOKEN) return;
        throw SystemException(ResultCodeFromLastError());
    }
    if (!winapi::RevertToSelf()) throw SystemException(ResultCodeFromLastError());
}

RevertToSelfScope::~RevertToSelfScope() {
    if (token_ && !winapi::ImpersonateLoggedOnUser(token_.get())) std::terminate();
}

}  // namespace tuva::windows
