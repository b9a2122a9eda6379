/*
 * Hands the service's interfaces to other programs that call it by RPC. The methods of AccessPoint
 * first let Admit identify the calling process, have it authorized and give it a role, and some
 * interfaces are then limited to one role. Task and shell access can also carry a token, made from
 * the login that was sent or else for the current user. Calls can run under the caller's identity,
 * so the order matters: what depends on that identity comes before a RevertToSelfScope, and what
 * needs the service's own rights comes after it.
 */
#include "host/process/access_point.h"

#include <future>

#include "bl/security/secure_tm_facade.h"
#include "bl/support/support_tools.h"
#include "bl/vpn_features/access_point_authorizer.h"
#include "client_tasks.h"
#include "tuva/paths.h"
#include "tuva/windows/token.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"
#include "winapi/sessions.h"

namespace host {
namespace {

using namespace huxwend_common::authentication;
using secure_Ostrel_tm_facade::ISecureOstrelTmFacadeFactory;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kAccessPointId = 1;

// UserInterface is the UI program without the prompt switch. PromptHost is the same program with
// the switch, if it is also listed in PromptProcesses. Other is any further program that the
// authorizer accepts, including a UI program that has the switch but isn't listed.
struct Caller {
    enum class Role { UserInterface, PromptHost, Other };

    winapi::ULONG process = 0;
    Role role = Role::Other;
};

// Returns nothing for programs that don't belong to the product, or on failure.
std::optional<Caller> Admit(Host& host) {
    Caller caller;
    // A null binding stands for the RPC call that this thread is serving. Admit must therefore run
    // on the thread of the call and not, for example, inside InService.
    if (winapi::I_RpcBindingInqLocalClientPID(nullptr, &caller.process) != 0) return std::nullopt;
    const tuva::windows::RevertToSelfScope asService;
    const auto authorizer = tuva::TryGet<vesp::IAccessPointAuthorizer>(*host.locator);
    // Compared with sOk rather than tested with Failed, so that sFalse, which is a success code,
    // also refuses the program.
    if (!authorizer || authorizer->Authorize(kAccessPointId, caller.process) != tuva::sOk)
        return std::nullopt;

    // The process may have ended by now. It is then not found, and isn't admitted.
    auto program = winapi::Machine::Current().processes().Find(caller.process);
    tuva::string16_t ui;
    if (!program || Failed(host.environment->ExpandEnvironmentVars(kUiProgram, ui))) return std::nullopt;
    if (!tuva::filesystem::EqualPaths(program->path, ui)) return caller;
    if (!IsPromptHost(program->commandLine)) {
        caller.role = Caller::Role::UserInterface;
    } else if (host.Get<PromptProcesses>().Contains(caller.process)) {
        caller.role = Caller::Role::PromptHost;
    }
    return caller;
}

// Token for the login of another program. The product's own token would reveal at once whether the password
// is correct.
class LoginToken final : public tuva::Implements<IAuthenticationToken, IPasswordAuthenticationToken> {
public:
    LoginToken(tuva::IServiceLocator& locator, const tuva::PasswordAnswer& login) {
        {
            // The block ends before the token is created, so just the lookup of the handler runs
            // as the service.
            const tuva::windows::RevertToSelfScope asService;  // this may create the logic
            handler_ = tuva::Get<product_platform::IPHandler>(locator);
        }
        tuva::Check(
            tuva::Get<IAuthenticationManager>(locator)->CreateToken(login.login, login.password, token_));
        password_ = token_.As<IPasswordAuthenticationToken>();
    }

    result_t IsValid(Reason reason) override {
        const result_t checked = handler_->CheckPassword(token_.get(), reason);
        // A wrong password comes back as sFalse. Passed on unchanged, it would look like success
        // to callers that only test for failure.
        return checked == tuva::sFalse ? tuva::eAccessDenied : checked;
    }
    result_t GetTokenType(TokenType& type) override { return token_->GetTokenType(type); }
    result_t GetLogin(tuva::string16_t& login) override { return token_->GetLogin(login); }
    result_t GetPassword(tuva::SecureBytes& password) override { return password_->GetPassword(password); }

private:
    InterfacePtr<product_platform::IPHandler> handler_;
    IAuthenticationManager::Token token_;
    InterfacePtr<IPasswordAuthenticationToken> password_;
};

// Without a login, the token is for the current user. OpenShell therefore calls this before its
// RevertToSelfScope, while the current user can still be the caller.
IAuthenticationManager::Token MakeToken(tuva::IServiceLocator& locator, const tuva::PasswordAnswer* login) {
    if (login) return tuva::Make<LoginToken>(locator, *login);
    IAuthenticationManager::Token token;
    tuva::Check(tuva::Get<IAuthenticationManager>(locator)->CreateCurrentUserToken(token));
    return token;
}

class Rights final : public tuva::Implements<secure_Ostrel_tm_facade::ITmFacadeAuthorizer> {
public:
    // The token is made during the caller's own request and kept, because Check is called later,
    // when the identity of the thread may be another one.
    Rights(tuva::IServiceLocator& locator, const tuva::PasswordAnswer* login)
        : protection_(tuva::Get<IPasswordProtectionManager>(locator)), token_(MakeToken(locator, login)) {}

    // Refusals without a login aren't delayed, because a program may just be checking its permissions.
    result_t Check(Reason reason) override {
        const result_t enabled = protection_->IsPasswordProtectionEnabled();
        // With protection on, the token decides. Any other result is returned as it is: sFalse
        // lets the action pass without asking the token, and an error refuses it.
        return enabled == tuva::sOk ? token_->IsValid(reason) : enabled;
    }

private:
    const InterfacePtr<IPasswordProtectionManager> protection_;
    const IAuthenticationManager::Token token_;
};

bool HasAllRights(const tuva::windows::AccessToken& user) {
    tuva::security::PrincipalId system;
    tuva::Check(GetWellKnownPrincipalSid(tuva::security::WellKnownPrincipal::LocalSystem, system));
    // LocalSystem passes at once. Administrators also need the full token of a UAC elevation, so
    // one who runs a program without elevating it doesn't pass.
    return IsTokenMemberOf(system, user) == tuva::sOk ||
           (IsSystemServiceOrAdministrator(user) == tuva::sOk &&
            GetTokenElevationType(user) == winapi::TokenElevationTypeFull);
}

}  // namespace

bool IsPromptHost(std::u16string_view commandLine) {
    // The switch must be the last argument, with a space before it: "ui.exe -securedesktop"
    // matches, "ui.exe -securedesktop -x" doesn't.
    return commandLine.ends_with(u" -securedesktop");
}

// A new thread doesn't inherit the caller's impersonation, so the action runs as the service. The
// call blocks until the action ends, and get() rethrows its exception here.
void InService(const std::function<void()>& action) {
    std::async(std::launch::async, action).get();
}

result_t AccessPoint::OpenTasks(const tuva::PasswordAnswer* login,
                                InterfacePtr<ost::IOstrelTmFacade>& facade) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        const auto caller = Admit(host_);
        if (!caller) return tuva::eAccessDenied;
        tuva::IServiceLocator& product = *host_.locator;
        InterfacePtr<ost::IOstrelTmFacade> own;
        const result_t created =
            caller->role == Caller::Role::UserInterface
                ? tuva::Get<ost::IOstrelTmUiFacadeFactory>(product)->CreateTmFacade(caller->process, own)
                : tuva::Get<ISecureOstrelTmFacadeFactory>(product)->Create(
                      caller->process, tuva::Make<Rights>(product, login).get(), own);
        // The caller's pointer is set only on success. The wrapper keeps a client that doesn't
        // answer messages from blocking the product.
        if (Succeeded(created)) facade = MakeClientTasks(host_, std::move(own));
        return created;
    });
}

result_t AccessPoint::OpenSettings(InterfacePtr<product_platform::ISecuredSettingsControl>& control) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        return Admit(host_) ? tuva::GetInterfaceNoThrow(*host_.locator, control) : tuva::eAccessDenied;
    });
}

result_t AccessPoint::OpenPromptServices(PromptServices& services) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        const auto caller = Admit(host_);
        if (!caller || caller->role != Caller::Role::PromptHost) return tuva::eAccessDenied;
        tuva::IServiceLocator& product = *host_.locator;
        // The whole list is built before the assignment, so if one lookup throws, services keeps
        // its previous content.
        services = {tuva::Get<huxwend_common::secure_desktop::ISecureDesktopSessionRegistry>(product),
                    tuva::Get<IAuthenticationManager>(product), tuva::Get<IPermissionChecker>(product),
                    tuva::Get<IAdminCredentialsChecker>(product)};
        return tuva::sOk;
    });
}

result_t AccessPoint::OpenShell(const tuva::PasswordAnswer* login, Shell& shell) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        if (!Admit(host_)) return tuva::eAccessDenied;
        // Must stay above the RevertToSelfScope. Below it, a token for the current user would
        // describe the service instead of the caller.
        shell.token = MakeToken(*host_.locator, login);
        const tuva::windows::RevertToSelfScope asService;  // this may create the logic
        return tuva::GetInterfaceNoThrow(*host_.locator, shell.facade);
    });
}

result_t AccessPoint::OpenShellExt(InterfacePtr<product_platform::IShellServiceFacadeExt>& facade) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        if (!Admit(host_)) return tuva::eAccessDenied;
        tuva::windows::AccessToken caller;
        // Taken before the RevertToSelfScope for the same reason: HasAllRights would otherwise
        // examine the service's token.
        tuva::Check(OpenEffectiveToken(caller));
        const tuva::windows::RevertToSelfScope asService;
        const auto shell = tuva::Get<product_platform::IShellServiceFacade>(*host_.locator);
        // Without password protection, any admitted program gets the facade. With it, the caller
        // needs all rights, because this method takes no login that could be checked instead.
        if (shell->IsPasswordProtected() != product_platform::PasswordProtectionDisabled &&
            !HasAllRights(caller))
            return tuva::eAccessDenied;
        return tuva::GetInterfaceNoThrow(*host_.locator, facade);
    });
}

result_t AccessPoint::OpenReports(
    InterfacePtr<huxwend_common::ui::facade::IReportCleanerFacade>& reports) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        const auto caller = Admit(host_);
        if (!caller || caller->role != Caller::Role::UserInterface) return tuva::eAccessDenied;
        return tuva::GetInterfaceNoThrow(*host_.locator, reports);
    });
}

result_t AccessPoint::OpenSupportTools(InterfacePtr<support_tools::ISupportToolsInfoCollector>& tools) const {
    return tuva::Guarded(host_.tracer.get(), [&] {
        if (!Admit(host_)) return tuva::eAccessDenied;
        const tuva::windows::RevertToSelfScope asService;  // this may create the logic
        return tuva::GetInterfaceNoThrow(*host_.locator, tools);
    });
}

}  // namespace host
