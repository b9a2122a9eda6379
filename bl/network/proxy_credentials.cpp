// Requests for proxy credentials wait in one queue. A request that hasn't tried the credentials stored for
// the proxy's host (on any port) gets those. Otherwise, the user is asked, once for all requests for that
// proxy. Other proxies follow later, because the user's answer isn't meant for them.
#include <algorithm>

#include "bl/product/password_crypt.h"
#include "proxy_password.h"
#include "proxy_settings_provider.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"
#include "tuva/windows/sync.h"

namespace bl::network {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kMostPrompts = 5;  // in a row, for the same proxy
constexpr result_t kNoAnswer = tuva::Result(0x80000073);

class Waiter final : public tuva::Implements<IProxyCredentialsCallback> {
public:
    Waiter() { tuva::Check(answered_.Create(false)); }

    result_t OnCredentials(const ProxyServer& server) override {
        const result_t stored = tuva::Guarded(tuva::ModuleTracer(), [&] { server_ = server; });
        return OnError(Succeeded(stored) ? tuva::sOk : tuva::eInvalidState);
    }
    result_t OnError(result_t error) override {
        result_ = error;
        return answered_.Set();
    }

    result_t Wait(ProxyServer& server) {
        tuva::Check(answered_.Wait());
        if (Succeeded(result_)) server = std::move(server_);
        return result_;
    }

private:
    tuva::windows::Event answered_;
    ProxyServer server_;
    result_t result_ = tuva::sOk;
};

bool IsSameProxy(const ProxyServer& one, std::u16string_view address, std::uint16_t port) {
    return one.port == port && std::ranges::equal(one.address, address, tuva::text::SameIgnoreAsciiCase);
}

}  // namespace

class ProxySettingsProvider::Request final : public tuva::Implements<IProxyCredentialsRequest> {
public:
    explicit Request(std::weak_ptr<LogicBase> provider) : provider_(std::move(provider)) {}

    // If the provider is gone, its shutdown has answered the request.
    result_t Cancel() override {
        const auto provider = std::static_pointer_cast<ProxySettingsProvider>(provider_.lock());
        if (!provider) return tuva::sOk;
        return provider->Guarded([&] {
            if (const auto request = provider->Withdraw(this))
                std::ignore = request->callback->OnError(tuva::eOperationCancelled);
        });
    }

private:
    const std::weak_ptr<LogicBase> provider_;
};

class ProxySettingsProvider::PromptCallback final : public tuva::Implements<IActionRequestCallback> {
public:
    PromptCallback(std::weak_ptr<LogicBase> provider, PromptId prompt)
        : provider_(std::move(provider)), prompt_(prompt) {}

    result_t OnRequestCompleted(result_t result, const tuva::any_struct_t& answer) override {
        const auto provider = std::static_pointer_cast<ProxySettingsProvider>(provider_.lock());
        return provider ? provider->Guarded([&] { provider->OnPromptCompleted(prompt_, result, answer); })
                        : tuva::sOk;
    }

private:
    const std::weak_ptr<LogicBase> provider_;
    const PromptId prompt_;
};

// --- Requests -----------------------------------------------------------------------------------------

result_t ProxySettingsProvider::RequestCredentialsAsync(std::uint32_t, const ProxyServer& server,
                                                        IProxyCredentialsCallback* callback,
                                                        InterfacePtr<IProxyCredentialsRequest>* handle) {
    if (!callback) return tuva::eInvalidArgument;
    return Guarded([&] {
        TraceCredentials("Async proxy credentials request, user name ", server.proxyAuth);
        const InterfacePtr<IProxyCredentialsRequest> request = tuva::Make<Request>(GetWeakSelf());
        std::scoped_lock lock(requestsLock_);
        if (IsStopping() || stopped_) return tuva::eOperationCancelled;
        TUVA_TRACE(tracer(), 700) << "Add proxy settings request: cb = " << callback;
        Waiting waiting{request, server, InterfacePtr(callback)};
        // Add the request last, so that a failed one never gets an answer. Answers wait for the lock.
        if (!Arrange(waiting)) return tuva::eOperationCancelled;
        waiting_.push_back(std::move(waiting));
        if (handle) *handle = request;
        return tuva::sOk;
    });
}

result_t ProxySettingsProvider::RequestCredentials(std::uint32_t reserved, ProxyServer& server) {
    if (IsStopping()) return tuva::eOperationCancelled;
    return Guarded([&] {
        const auto waiter = tuva::Make<Waiter>();
        const result_t result = RequestCredentialsAsync(reserved, server, waiter.get(), nullptr);
        return Failed(result) ? result : waiter->Wait(server);
    });
}

result_t ProxySettingsProvider::RequestProxyCredentials(ProxyInfo& proxy) {
    return Guarded([&] {
        ProxyServer server = ToServer(proxy);
        const result_t result = RequestCredentials(0, server);
        if (Succeeded(result)) proxy = ToInfo(server);
        return result;
    });
}

void ProxySettingsProvider::TraceCredentials(const char* what, const ProxyAuth& auth) {
    const bool noUserName = Unprotect(protector(), auth.encryptedUserName).empty();
    const bool noPassword = Unprotect(protector(), auth.encryptedPassword).empty();
    TUVA_TRACE(tracer(), 700) << what << Presence(noUserName) << ", password " << Presence(noPassword);
}

// Called with `requestsLock_` held. Returns false if there can't be an answer now.
bool ProxySettingsProvider::Arrange(const Waiting& request) {
    if (IsAskedAbout(request)) return true;
    const ProxyServer stored = StoredServer(Settings());
    TraceCredentials("Cached user name ", stored.proxyAuth);
    if (!isVpnProduct_) {
        if (!tuva::Expect(tracer(), !stored.proxyAuth.encryptedUserName.empty(),
                          "!proxySettings.proxyAuth.encryptedUserName.empty()"))
            return false;
    } else if (!IsNewer(stored, request.server)) {
        if (promptAttempts_ != 0) return true;  // left to AskNext
        if (!tuva::Expect(tracer(), PromptAuthentication(request.server, ProxyPromptHint::First),
                          "PromptAuthentication(proxy)"))
            return false;
        promptAttempts_ = 1;
        currentServer_ = request.server;
        return true;
    }
    TUVA_TRACE(tracer(), 700) << "Proxy credentials have been already provided";
    PushTask([this, handle = request.handle, auth = stored.proxyAuth] {
        const auto waiting = Withdraw(handle.get());
        if (!waiting) return;
        TUVA_TRACE(tracer(), 700) << "Proxy request completed from cache";
        Answer(*waiting, auth);
    });
    return true;
}

bool ProxySettingsProvider::IsNewer(const ProxyServer& stored, const ProxyServer& refused) {
    const auto same = [&](tuva::SecureBytes ProxyAuth::* block) {
        bool equal = false;
        tuva::Check(protector().Equal(stored.proxyAuth.*block, refused.proxyAuth.*block, equal));
        return equal;
    };
    return std::ranges::equal(stored.address, refused.address, tuva::text::SameIgnoreAsciiCase) &&
           !Unprotect(protector(), stored.proxyAuth.encryptedUserName).empty() &&
           !(same(&ProxyAuth::encryptedUserName) && same(&ProxyAuth::encryptedPassword));
}

bool ProxySettingsProvider::IsAskedAbout(const Waiting& request) const {
    return promptAttempts_ != 0 && IsSameProxy(request.server, currentServer_.address, currentServer_.port);
}

// Returns `std::nullopt` if already answered. Closes the prompt if no other request needs it.
auto ProxySettingsProvider::Withdraw(const IProxyCredentialsRequest* handle) -> std::optional<Waiting> {
    Lock lock(requestsLock_);
    const auto found = std::ranges::find_if(
        waiting_, [&](const Waiting& request) { return request.handle.get() == handle; });
    if (found == waiting_.end()) return std::nullopt;
    Waiting request = std::move(*found);
    waiting_.erase(found);
    const auto isAsked = [&](const Waiting& other) { return IsAskedAbout(other); };
    if (isAsked(request) && std::ranges::none_of(waiting_, isAsked)) EndPrompt(std::move(lock), {});
    return request;
}

// --- Prompts ------------------------------------------------------------------------------------------

// Called with `requestsLock_` held. Returns false if the user must not be disturbed. Throws if asking fails.
bool ProxySettingsProvider::PromptAuthentication(const ProxyServer& server, ProxyPromptHint hint) {
    tuva::Check(!server.address.empty());
    if (!Settings().useProxy) throw tuva::CheckResultFailedException(tuva::eInvalidState);
    if (limits_.IsAnnoying()) {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials request is canceled as annoying";
        return false;
    }
    if (IsStopping()) {
        TUVA_TRACE(tracer(), 700) << "Product is going to stop so operation is canceled";
        throw tuva::CheckResultFailedException(tuva::eNotReady);
    }
    if (limits_.IsQuiet()) {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials request is canceled due to prompt timeout";
        return false;
    }
    if (Get<IBl>().IsInitMode()) {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials request is canceled in init mode";
        throw tuva::CheckResultFailedException(tuva::eNotReady);
    }

    const ActionRequest request{tuva::any_struct_t(ProxyCredentialsPromptRequest{
        hint, server.address, server.port,
        tuva::string16_t(Unprotect(protector(), server.proxyAuth.encryptedUserName).view())})};
    TUVA_TRACE(tracer(), 700) << "Asking proxy credentials. Request hint: "
                              << static_cast<std::uint32_t>(hint);
    InterfacePtr<IActionRequestResolver> resolver;
    tuva::Check(
        TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), resolver, IActionRequestResolver::kServiceKey)));
    const auto callback = tuva::Make<PromptCallback>(GetWeakSelf(), ++currentPrompt_);
    const auto push = [&](UiSessionId selector, bool wait) {
        return resolver->PushRequest(selector, wait, ProxyCredentialsPromptRequest::kKind, request,
                                     callback.get(), shownPrompt_);
    };
    const result_t pushed = push(UiSessionId::Any, false);
    tuva::Check(pushed == tuva::eNotFound ? push(UiSessionId::Invalid, true) : pushed);
    return true;
}

void ProxySettingsProvider::OnPromptCompleted(PromptId prompt, result_t result,
                                              const tuva::any_struct_t& answer) {
    const auto* const typed = answer.As<ProxyCredentialsPromptAnswer>();
    const bool cancelled = result == tuva::eOperationCancelled;
    if (result == tuva::sOk && !typed) result = answer ? tuva::eInvalidType : kNoAnswer;
    if (result != tuva::sOk && Succeeded(result))
        result = tuva::eUnexpected;  // callers would expect credentials
    if (cancelled) {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials ask action is cancelled";
    } else if (Failed(result)) {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials ask action is failed: rc = " << result;
    } else {
        TUVA_TRACE(tracer(), 700) << "Proxy credentials ask action is completed";
    }

    PushTask([this, prompt, result, cancelled, answer] {
        if (Succeeded(result))
            return OnPromptAnswered(prompt, tuva::Cast<ProxyCredentialsPromptAnswer>(answer));
        Lock lock(requestsLock_);
        if (prompt != currentPrompt_) return;
        if (cancelled) limits_.OnCancelled();
        EndPrompt(std::move(lock), [&](const Waiting& request) { Fail(request, result); });
    });
}

void ProxySettingsProvider::OnPromptAnswered(PromptId prompt, const ProxyCredentialsPromptAnswer& answer) {
    Lock lock(requestsLock_);
    if (prompt != currentPrompt_) return;
    ProxyServer server = currentServer_;
    shownPrompt_.reset();
    lock.unlock();

    ProxyPromptHint hint{};
    result_t result = Guarded([&] {
        tuva::string16_t password;
        const tuva::WipeAtEnd wipe(password);
        if (!answer.password.empty())
            tuva::Check(tuva::Get<IPasswordCrypt>(locator())->Unprotect(answer.password, password));
        server.proxyAuth.encryptedUserName = Protect(protector(), answer.userName);
        server.proxyAuth.encryptedPassword = Protect(protector(), password);
        limits_.EndQuiet();
        hint = Verify(server, answer);
    });

    lock.lock();
    if (prompt != currentPrompt_) return;  // the prompt was closed meanwhile
    if (Succeeded(result) && hint != ProxyPromptHint::First && ++promptAttempts_ <= kMostPrompts) {
        result = Guarded(
            [&] { return PromptAuthentication(server, hint) ? tuva::sOk : tuva::eOperationCancelled; });
        if (Succeeded(result)) return;
    }
    if (Succeeded(result)) TUVA_TRACE(tracer(), 700) << "Complete requests";
    EndPrompt(std::move(lock), [&](const Waiting& request) {
        Failed(result) ? Fail(request, result) : Answer(request, server.proxyAuth);
    });
}

// Saves the credentials if the user wants that, unless the check rejects them. Returns the hint for the next
// prompt, or First if none is needed.
ProxyPromptHint ProxySettingsProvider::Verify(const ProxyServer& server,
                                              const ProxyCredentialsPromptAnswer& answer) {
    TUVA_TRACE(tracer(), 700) << "Should save proxy settings: " << tuva::YesOrNo(answer.savePassword);
    CredentialsVerdict verdict = CredentialsVerdict::Valid;
    if (Failed(Get<IProxyCredentialsChecker>().CheckCredentials({server.address, server.port},
                                                                {answer.userName, answer.password}, verdict)))
        verdict = CredentialsVerdict::Valid;

    ProxyPromptHint hint = ProxyPromptHint::First;
    if (verdict == CredentialsVerdict::Incorrect) {
        TUVA_TRACE(tracer(), 700) << "Incorrect credentials";
        hint = ProxyPromptHint::Incorrect;
    } else if (verdict == CredentialsVerdict::AccountLocked) {
        TUVA_TRACE(tracer(), 700) << "Account is locked";
        hint = ProxyPromptHint::AccountLocked;
    } else if (verdict == CredentialsVerdict::UnknownError) {
        TUVA_TRACE(tracer(), 700) << "Unknown error, but credentials are probably valid";
    }
    TraceCredentials("Proxy credentials are provided, user name ", server.proxyAuth);

    if (hint != ProxyPromptHint::First || verdict == CredentialsVerdict::UnknownError) {
        TUVA_TRACE(tracer(), 700) << "SaveIdenticalProxyCredsPromptCount";
        limits_.CountUselessAnswer();
    } else {
        ResetPromptCounters();
    }
    if (answer.savePassword && hint == ProxyPromptHint::First) SaveCredentials(server);
    return hint;
}

// Saves nothing if a different proxy is configured manually.
void ProxySettingsProvider::SaveCredentials(const ProxyServer& server) {
    const ProxyInfo info = ToInfo(server);
    const tuva::string16_t encrypted = EncryptPassword(locator(), tracer(), info.password.view());
    Change([&](ProxySettings& settings) {
        if (!settings.useIEProxySettings && !IsSameProxy(server, settings.host, settings.port)) {
            TUVA_TRACE(tracer(), 700) << "Authentication parameters are not saved: the proxy has changed";
            return tuva::sFalse;
        }
        TUVA_TRACE(tracer(), 700) << "Save authentication parameters and proxy address " << info.host << ":"
                                  << info.port;
        settings.host = info.host;
        settings.port = info.port;
        settings.userName = info.userName;
        settings.password = encrypted;
        settings.useAuth = true;
        return tuva::sOk;
    });
}

void ProxySettingsProvider::ResetPromptCounters() {
    TUVA_TRACE(tracer(), 700) << "Reset prompt show counters";
    limits_.ForgetUselessAnswers();
}

// --- Answers ------------------------------------------------------------------------------------------

// Releases the lock, closes the prompt, and calls `tell` for the requests that waited for it. Then continues
// with the others.
void ProxySettingsProvider::EndPrompt(Lock lock, const std::function<void(const Waiting&)>& tell) {
    const auto others = std::ranges::stable_partition(
        waiting_, [&](const Waiting& request) { return stopped_ || IsAskedAbout(request); });
    const std::vector<Waiting> told(waiting_.begin(), others.begin());
    waiting_.erase(waiting_.begin(), others.begin());
    const auto shown = std::move(shownPrompt_);
    ++currentPrompt_;
    promptAttempts_ = 0;
    lock.unlock();
    if (shown) std::ignore = shown->Revoke();
    for (const Waiting& request : told) tell(request);
    AskNext();
}

// Arranges answers to all waiting requests, and fails those that can't get one.
void ProxySettingsProvider::AskNext() {
    std::vector<std::pair<Waiting, result_t>> refused;
    {
        std::scoped_lock lock(requestsLock_);
        std::erase_if(waiting_, [&](const Waiting& request) {
            const result_t result =
                Guarded([&] { return Arrange(request) ? tuva::sOk : tuva::eOperationCancelled; });
            if (Failed(result)) refused.emplace_back(request, result);
            return Failed(result);
        });
    }
    for (const auto& [request, error] : refused) Fail(request, error);
}

void ProxySettingsProvider::Fail(const Waiting& request, result_t error) {
    std::ignore = Guarded([&] { return request.callback->OnError(error); });
}

void ProxySettingsProvider::Answer(const Waiting& request, const ProxyAuth& auth) {
    const result_t result = Guarded([&] {
        ProxyServer server = request.server;
        server.proxyAuth.encryptedUserName = auth.encryptedUserName;
        server.proxyAuth.encryptedPassword = auth.encryptedPassword;
        std::ignore = request.callback->OnCredentials(server);
    });
    if (Failed(result)) Fail(request, result);
}

void ProxySettingsProvider::CancelForStop() {
    Lock lock(requestsLock_);
    stopped_ = true;
    EndPrompt(std::move(lock), [&](const Waiting& request) { Fail(request, tuva::eOperationCancelled); });
}

}  // namespace bl::network
