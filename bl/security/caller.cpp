#include "caller.h"

#include "ostrel/services.h"
#include "tuva/host/authentication_services.h"
#include "tuva/windows/process.h"
#include "tuva/windows/token.h"
#include "winapi/sessions.h"

namespace huxwend_common::secure_desktop {
namespace {

class SecureDesktopHelpers final : public ISecureDesktopHelpers {
public:
    explicit SecureDesktopHelpers(tuva::IServiceLocator& locator)
        : remoteCall_(tuva::TryGet<ost::IRemoteCallState>(locator)) {}

    Manager::Token CreateTokenFromCredentials(Manager& manager,
                                              const tuva::any_struct_t& credentials) const override {
        Manager::Token token;
        if (const auto* const typed = credentials.As<tuva::PasswordAnswer>()) {
            tuva::Check(manager.CreateToken(typed->login, typed->password, token));
        } else if (const auto* const card = credentials.As<tuva::SmartCardAnswer>()) {
            tuva::Check(manager.CreateSmartCardToken(card->readerName, card->containerName, card->pin,
                                                     card->login, token));
        } else if (credentials) {
            tuva::Check(manager.CreatePasswordToken(credentials, token));
        }
        return token;
    }

    Manager::Token GetCallerToken(Manager& manager) const override {
        if (remoteCall_) {
            const auto source = remoteCall_.As<ost::ICallerSecurityContextSource>();
            if (!source) throw tuva::BadQueryInterfaceException(ost::ICallerSecurityContextSource::kIid);
            if (Manager::Token token; source->GetCallerToken(token) == tuva::sOk) return token;
        }
        Manager::Token token;
        tuva::Check(manager.CreateCurrentUserToken(token));
        return token;
    }

    SessionId GetSessionId(bool useCallContext) const override {
        std::uint32_t session = 0;
        if (useCallContext && remoteCall_ && remoteCall_->GetCallContextSessionId(session) == tuva::sOk)
            return session;
        const tuva::result_t remote = remoteCall_ ? remoteCall_->GetSessionId(session) : tuva::sFalse;
        if (remote == tuva::sOk) return kRemoteSession | session;

        winapi::ULONG client = 0;
        if (remote == tuva::sFalse && winapi::I_RpcBindingInqLocalClientPID(nullptr, &client) == 0 &&
            Succeeded(tuva::windows::GetSessionIdByPid(client, session)))
            return session;

        tuva::windows::AccessToken token;
        tuva::Check(OpenCurrentThreadToken(token));
        tuva::Check(token.GetSession(session));
        return session;
    }

    bool IsCallerAdministrator() const override { return ActsForAdministrator(); }

private:
    const tuva::InterfacePtr<ost::IRemoteCallState> remoteCall_;  // null if the host has no remote channel
};

}  // namespace

std::shared_ptr<const ISecureDesktopHelpers> CreateSecureDesktopHelpers(tuva::IServiceLocator& locator) {
    return std::make_shared<SecureDesktopHelpers>(locator);
}

bool ActsForAdministrator() {
    tuva::windows::AccessToken token;
    tuva::Check(OpenEffectiveToken(token));
    const tuva::result_t administrator = IsSystemServiceOrAdministrator(token);
    tuva::Check(administrator);
    return administrator == tuva::sOk;
}

}  // namespace huxwend_common::secure_desktop
