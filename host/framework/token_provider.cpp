#include "host/framework/token_provider.h"

#include "tuva/exception.h"
#include "tuva/windows/sessions.h"
#include "winapi/sessions.h"

namespace host {
namespace {

using namespace tuva;
using windows::AccessToken;

class Token final : public Implements<IToken> {
public:
    explicit Token(AccessToken token) : token_(std::move(token)) {}

    result_t Impersonate() override {
        return winapi::ImpersonateLoggedOnUser(token_.get()) ? sOk : windows::ResultCodeFromLastError();
    }

private:
    const AccessToken token_;
};

}  // namespace

result_t TokenProvider::CreateUserToken(InterfacePtr<IToken>& token) {
    return Guarded(nullptr, [&] {
        const windows::RevertToSelfScope asService;  // users can't get other users' tokens
        AccessToken user;
        const result_t result = GetSessionUserToken(winapi::WTSGetActiveConsoleSessionId(), user);
        if (Succeeded(result)) token = Make<Token>(std::move(user));
        return result;
    });
}

result_t TokenProvider::CreateThisUserToken(std::u16string_view user, const sensitive_string16_t& password,
                                            InterfacePtr<IToken>& token) {
    return Guarded(nullptr, [&] {
        const std::size_t border = user.find(u'\\');
        const std::u16string name(user.substr(border + 1));  // the whole text if there is no backslash
        const std::u16string domain(border == user.npos ? u"." : user.substr(0, border));
        const bool namesItsDomain = border == user.npos && user.find(u'@') != user.npos;
        winapi::HANDLE handle{};
        if (!winapi::LogonUserW(name.c_str(), namesItsDomain ? nullptr : domain.c_str(), password.c_str(),
                                winapi::LOGON32_LOGON_INTERACTIVE, winapi::LOGON32_PROVIDER_DEFAULT, &handle))
            return winapi::GetLastError() == winapi::ERROR_LOGON_FAILURE ? eAccessDenied
                                                                         : windows::ResultCodeFromLastError();
        token = Make<Token>(AccessToken(handle));
        return sOk;
    });
}

}  // namespace host
