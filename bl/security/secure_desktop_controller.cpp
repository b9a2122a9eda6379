// Approves by the product's policy, the caller's own rights, or a recent approval, or else asks the user.
#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "caller.h"
#include "tuva/host/authentication_services.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/system.h"
#include "tuva/windows/token.h"

namespace huxwend_common::secure_desktop {
namespace {

using namespace authentication;
using tuva::InterfacePtr;
using tuva::IProductExtensions;
using tuva::result_t;
using Mode = secure_desktop_request_mode;
using Token = IAuthenticationManager::Token;

bool IsAlwaysAsked(Reason reason) {
    constexpr std::int32_t kAlways[] = {0, 1, 15, 17, 18, 19, 22, 23, 24, 28, 29, 33, 34, 35, 36};
    return std::ranges::count(kAlways, static_cast<std::int32_t>(reason)) != 0;
}

bool IsApprovedWithoutPrompt(IProductExtensions& extensions, Reason reason, Mode mode,
                             bool passwordRequired) {
    bool approved = false;
    tuva::Check(extensions.IsApprovedWithoutPrompt(reason, mode, passwordRequired, approved));
    return approved;
}

bool GetPromptDisplayOption(IProductExtensions& extensions) {
    bool option = false;
    tuva::Check(extensions.GetPromptDisplayOption(option));
    return option;
}

InterfacePtr<tuva::IObject> GetPromptOverride(IProductExtensions& extensions) {
    const tuva::windows::RevertToSelfScope asService;
    InterfacePtr<tuva::IObject> object;
    tuva::Check(extensions.GetPromptOverride(object));
    return object;
}

struct Request {
    Reason reason;
    Mode mode;
    const char16_t* additionalInfo;
    bool passwordRequired = false;
    bool promptOption = false;
};

class SecureDesktopController final : public tuva::Implements<ISecureDesktopController> {
public:
    static constexpr tuva::ClassId kClassId{0x155FAF48};

    explicit SecureDesktopController(tuva::IServiceLocator& locator)
        : locator_(&locator),
          tracer_(tuva::Get<tuva::ITracer>(locator)),
          sessions_(tuva::Get<ISecureDesktopSessions>(locator)),
          verdicts_(tuva::Get<ISecureDesktopVerdictsStorage>(locator)),
          authentication_(tuva::Get<IAuthenticationManager>(locator)),
          support_(tuva::Get<tuva::ISecureDesktopSupport>(locator)),
          helpers_(CreateSecureDesktopHelpers(locator)) {}

    result_t RequestSecureDesktop(Reason reason, Mode mode, const char16_t* additionalInfo,
                                  std::int32_t& verdict) override {
        const ScopedOperation operation(tracer_.get(), kName, __func__);
        return operation.Run([&] {
            operation.Trace("reason = ", reason, ", mode = ", mode, ", additionalInfo = ", additionalInfo);
            verdict = Decide(operation, {reason, mode, additionalInfo});
            operation.Trace("result = ", verdict);
        });
    }

private:
    static constexpr char kName[] = "secure_desktop::SecureDesktopController";

    bool Decide(const Operation& operation, Request request) {
        const auto extensions = tuva::Get<IProductExtensions>(*locator_);
        if (request.mode == Mode::AdminPassword && helpers_->IsCallerAdministrator()) {
            const bool enough = IsApprovedWithoutPrompt(*extensions, request.reason, Mode::Default, false);
            if (enough)
                operation.Trace("There is no need to request an admin password, since the user is an admin");
            request.mode = enough ? Mode::CallerIsAdministrator : Mode::Default;
        }
        tuva::Check(extensions->GetRequestOptions(request.reason, request.mode, request.passwordRequired,
                                                  request.promptOption));
        if (IsApprovedWithoutPrompt(*extensions, request.reason, request.mode, request.passwordRequired))
            return true;
        if (request.mode == Mode::AdminPassword)
            return RequestSecureDesktopImpl(GetPromptSessionId(*extensions), request);
        return DecideForUser(operation, *extensions, request);
    }

    bool DecideForUser(const Operation& operation, IProductExtensions& extensions, Request request) {
        const Reason reason = request.reason;
        Token user;
        const bool userTokenOk = IsApprovedByUserToken(reason, request.passwordRequired, user);
        operation.Trace("approved by user token: ", userTokenOk);
        const bool withoutPassword = IsApprovedWithoutPrompt(extensions, reason, request.mode, false);
        operation.Trace("approved without password: ", withoutPassword);
        const auto reporter = tuva::Get<IAuthenticationEventReporter>(*locator_);

        bool approved = userTokenOk && withoutPassword;
        if (withoutPassword && request.mode == Mode::TokenOnly) {
            operation.Trace("password request is not required, approved by user token:", userTokenOk);
        } else {
            if (userTokenOk) {
                operation.Trace("approved by user token, set request without password");
                request.passwordRequired = false;
            }
            if (!approved) {
                const SessionId session = GetPromptSessionId(extensions);
                operation.Trace("session = ", session);
                Token saved;
                const bool remembered = IsRequestApproved(session, reason, request.passwordRequired, saved);
                if (remembered && !userTokenOk && saved)
                    std::ignore = reporter->ReportTokenAccessEvent(saved.get(), reason);
                approved = remembered || RequestSecureDesktopImpl(session, request);
            }
        }
        if (userTokenOk && approved) std::ignore = reporter->ReportTokenAccessEvent(user.get(), reason);
        return approved;
    }

    SessionId GetPromptSessionId(IProductExtensions& extensions) const {
        bool useCallContext = false;
        CheckOk(extensions.UseCallContextSessionId(useCallContext));
        return helpers_->GetSessionId(useCallContext);
    }

    bool IsApprovedByUserToken(Reason reason, bool passwordRequired, Token& token) const {
        if (!passwordRequired) return false;
        token = helpers_->GetCallerToken(*authentication_);
        return token && token->IsValid(reason) == tuva::sOk;
    }

    bool IsRequestApproved(SessionId session, Reason reason, bool useToken, Token& saved) const {
        if (IsAlwaysAsked(reason)) return false;
        const Operation operation(tracer_.get(), kName, __func__);
        bool approved = false;
        tuva::Check(verdicts_->Get(session, approved, saved));
        if (useToken) {
            const tuva::windows::RevertToSelfScope asService;
            approved = saved && saved->IsValid(reason) == tuva::sOk;
        }
        if (approved) operation.Trace(useToken ? "approved by saved token" : "approved by saved state");
        return approved;
    }

    bool RequestSecureDesktopImpl(SessionId id, const Request& request) {
        if (id == kNoSession) return true;
        const Operation operation(tracer_.get(), kName, __func__);
        // Held during the whole prompt, so that each session shows one at a time.
        const std::unique_lock turn = AwaitTurn(id);

        const auto extensions = tuva::Get<IProductExtensions>(*locator_);
        bool denied = true;
        tuva::Check(extensions->IsPromptDenied(denied));
        if (denied) return operation.Trace("denied show window by product extension"), false;
        InterfacePtr<ISecureDesktopSession> session;
        tuva::Check(sessions_->Create(id, session));
        const bool overridden = GetPromptOverride(*extensions) != nullptr;
        const bool showOption = request.promptOption && !overridden;
        const bool displayOption = GetPromptDisplayOption(*extensions);

        // Another process sets this value, so only exactly 1 approves.
        std::int32_t verdict = 0;
        if (request.mode == Mode::AdminPassword) {
            tuva::Check(session->RequestSecureDesktopWithAdminPassword(verdict, displayOption));
            operation.Trace("result = ", verdict);
            return verdict == 1;
        }
        tuva::any_struct_t credentials;
        std::int64_t timeToLive = 0;
        if (request.passwordRequired) {
            const tuva::string16_t toggle = GetKeyboardLayoutToggle();
            operation.Trace("keyboardToggle = ", toggle);
            tuva::Check(session->RequestSecureDesktopWithPassword(request.reason, showOption, displayOption,
                                                                  request.additionalInfo, toggle, credentials,
                                                                  verdict, timeToLive));
        } else {
            tuva::Check(session->RequestSecureDesktop(request.reason, showOption, displayOption,
                                                      request.additionalInfo, verdict, timeToLive));
        }
        operation.Trace("result = ", verdict, "; time to live = ", timeToLive / kTicksPerSecond, "s;");
        if (verdict == 1 && timeToLive != 0) {
            const Token token = helpers_->CreateTokenFromCredentials(*authentication_, credentials);
            tuva::Check(verdicts_->Set(id, timeToLive, token.get()));
        }
        return verdict == 1;
    }

    std::unique_lock<std::mutex> AwaitTurn(SessionId id) {
        std::unique_lock all(mutex_);
        std::mutex& ofSession = turns_[id];
        all.unlock();
        std::unique_lock turn(ofSession, std::try_to_lock);
        if (turn) return turn;
        const auto trace = [&](const char* edge) {
            TUVA_TRACE(tracer_.get(), 700)
                << "awaiting secure desktop session release: session id = " << id << ";" << edge;
        };
        trace(" begin");
        turn.lock();
        trace(" end");
        return turn;
    }

    // On Windows 7, the secure desktop doesn't know the user's shortcut for keyboard layouts.
    tuva::string16_t GetKeyboardLayoutToggle() const {
        constexpr std::uint32_t kWindows7 = 0x601;
        if (tuva::system::GetOsVersionCode() != kWindows7) return u"1";
        try {
            tuva::windows::RegKey key;
            tuva::Check(key.OpenForRead(winapi::HKEY_CURRENT_USER, u"Keyboard Layout\\Toggle", 0, true));
            tuva::string16_t toggle;
            tuva::Check(key.QueryString(u"Hotkey", toggle));
            return toggle;
        } catch (...) {
            Operation(tracer_.get(), kName, __func__)
                .TraceAt(300, "HKCU\\Keyboard Layout\\Toggle reading error");
            std::ignore = tuva::handle_current_exception(tracer_.get());
            return u"1";
        }
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<ISecureDesktopSessions> sessions_;
    const InterfacePtr<ISecureDesktopVerdictsStorage> verdicts_;
    const InterfacePtr<IAuthenticationManager> authentication_;
    const InterfacePtr<tuva::ISecureDesktopSupport> support_;
    const std::shared_ptr<const ISecureDesktopHelpers> helpers_;
    std::mutex mutex_;                                 // guards `turns_`
    std::unordered_map<SessionId, std::mutex> turns_;  // never shrinks
};

}  // namespace
}  // namespace huxwend_common::secure_desktop

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecureDesktopController =
    ServiceObject::Of<huxwend_common::secure_desktop::SecureDesktopController>();
}  // namespace bl::security
