#include "request.h"

#include "bl/network/proxy.h"
#include "host/process/words.h"
#include "tuva/host/data_protector.h"
#include "tuva/host/vpn_results.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "winapi/machine/network.h"

namespace host::http {
namespace {

using tuva::result_t;

constexpr int kMostLogins = 5;

std::string HeaderLine(const HttpHeader<tuva::string16_t>& header) {
    const std::string name = Narrow(header.name), value = Narrow(header.value);
    const auto breaksLine = [](char c) { return c == '\r' || c == '\n' || c == '\0'; };
    if (name.empty() || name.find_first_of(": ;") != name.npos ||
        std::ranges::any_of(name + value, breaksLine))
        throw tuva::InvalidArgumentException();
    return value.empty() ? name + ";" : name + ": " + value;  // curl's syntax for an empty header
}

void DropHeaders(Step& step, std::initializer_list<std::string_view> names) {
    std::erase_if(step.headers, [&](std::string_view line) {
        const std::string_view name = line.substr(0, line.find_first_of(":;"));
        return std::ranges::any_of(names,
                                   [&](auto dropped) { return tuva::text::EqualsIgnoreCase(name, dropped); });
    });
}

std::uint16_t LoopbackPortOf(std::string_view name, std::uint16_t port, result_t unknownName) {
    winapi::Network& network = winapi::Machine::Current().network();
    if (network.reach() != winapi::Network::Reach::Off && network.hosts().Resolve(name).empty())
        throw tuva::ResultCodeException(unknownName);
    const std::uint16_t loopbackPort = network.RouteTo(name, port);
    if (loopbackPort == 0) throw tuva::ResultCodeException(eCouldntConnect);
    return loopbackPort;
}

}  // namespace

template <class Change>
void Request::Update(Change change) {
    std::scoped_lock lock(mutex_);
    change();
    changed_.notify_all();
}

// The module's answer to a login request, guarded by the request's lock.
class Request::Login final : public tuva::Implements<IProxyCredentialsCallback> {
public:
    explicit Login(Request& request) : request_(&request) {}

    result_t OnCredentials(const ProxyServer& server) override { return End(server.proxyAuth); }
    result_t OnError(result_t) override { return End(std::nullopt); }

    bool answered = false;
    std::optional<ProxyAuth> credentials;

private:
    result_t End(std::optional<ProxyAuth> given) {
        request_->Update([&] { answered = true, credentials = std::move(given); });
        request_->waiter_.Wake();
        return tuva::sOk;
    }

    const tuva::InterfacePtr<Request> request_;
};

Request::Request(tuva::IServiceLocator& locator, std::u16string_view url, const RequestParams& params,
                 const HttpMethod* method, tuva::IIO* body, tuva::IIO* target,
                 tuva::InterfacePtr<IServerCertificateVerifier> verifier)
    : locator_(locator),
      maxRedirects_(params.maxRedirects),
      step_{.method = method ? *method : HttpMethod::Get,
            .body = tuva::InterfacePtr(body),
            .target = tuva::InterfacePtr(target),
            .verifier = std::move(verifier),
            .connectTimeoutMs = params.connectTimeoutMs,
            .deadline = Waiter::DeadlineIn(params.timeoutMs)},
      url_(Narrow(url)) {
    using enum HttpMethod;
    if (step_.method != Get && step_.method != Post && step_.method != Head)
        throw tuva::InvalidArgumentException();
    for (const auto& header : params.headers) step_.headers.push_back(HeaderLine(header));
}

void Request::Run(Report report) noexcept {
    Update([&] { runner_ = std::this_thread::get_id(); });
    HttpResponse response;
    const result_t result = tuva::Guarded(nullptr, [&] { response = FollowRedirects(); });
    TUVA_TRACE(tuva::ModuleTracer(), Failed(result) ? 500 : 700)
        << "HTTP request to " << step_.url.host << " ended: " << vpn_client_facade::ResultToString(result)
        << ", status " << response.status;
    step_ = {};  // close the caller's files before reporting the end
    std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { report(result, response); });
    report = nullptr;
    Update([&] { ended_ = true; });
}

// curl can't follow redirects, because each step needs its own route, proxy, and certificate check.
HttpResponse Request::FollowRedirects() {
    step_.url = Url::Parse(url_);
    for (int redirects = 0;; ++redirects) {
        Update([&] { url_ = step_.url.shown; });
        Answer answer = Send();
        if (answer.redirection.empty()) return std::move(answer.response);
        if (redirects == maxRedirects_) throw tuva::ResultCodeException(eTooManyRedirects);
        Redirect(answer);
    }
}

void Request::Redirect(const Answer& answer) {
    Url next = Url::Parse(answer.redirection, &step_.url);
    if (!next.SameServer(step_.url)) DropHeaders(step_, {"Authorization", "Cookie", "Host"});
    if (step_.url.secure && !next.secure)  // the product's headers may identify the machine
        std::erase_if(step_.headers, [](std::string_view line) { return line.starts_with("X-"); });
    if (step_.method == HttpMethod::Post && answer.response.status < 307) {
        step_.method = HttpMethod::Get;
        DropHeaders(step_, {"Content-Type", "Content-Length"});
    }
    step_.url = std::move(next);
}

Answer Request::Send() {
    const auto detector = tuva::Get<IProxyDetector>(locator_);
    tuva::vector_t<ProxyServer> proxies;
    tuva::Check(detector->GetProxies(tuva::text::Cast<tuva::string16_t>(step_.url.shown), ProxyType::HTTP,
                                     step_.connectTimeoutMs, proxies));
    if (!proxies.empty()) return SendThrough(std::move(proxies.front()), *detector);
    return Exchange(step_, {LoopbackPortOf(step_.url.host, step_.url.port, eCouldntResolveHost)}, waiter_,
                    counters_);
}

Answer Request::SendThrough(ProxyServer proxy, IProxyDetector& detector) {
    const auto protector = tuva::Get<tuva::IDataProtector>(locator_);
    for (int logins = 0;; ++logins) {
        const Way way{LoopbackPortOf(Narrow(proxy.address), proxy.port, eCouldntResolveProxy), true,
                      Unprotect(*protector, proxy.proxyAuth.encryptedUserName),
                      Unprotect(*protector, proxy.proxyAuth.encryptedPassword)};
        Answer answer = Exchange(step_, way, waiter_, counters_);
        if (!answer.proxyDemandsLogin) {
            if (logins > 0)
                std::ignore = detector.StoreSucceedProxyAuth(
                    {tuva::text::Cast<tuva::string16_t>(step_.url.host), step_.url.port}, proxy);
            return answer;
        }
        if (logins == kMostLogins) throw tuva::ResultCodeException(eProxyConnectNoAuth);
        proxy.proxyAuth = AskForLogin(proxy);
    }
}

ProxyAuth Request::AskForLogin(const ProxyServer& refused) {
    const auto requester = tuva::TryGet<IProxyCredentialsAsyncRequester>(locator_);
    const auto login = tuva::Make<Login>(*this);
    tuva::InterfacePtr<IProxyCredentialsRequest> question;
    if (!requester || Failed(requester->RequestCredentialsAsync(0, refused, login.get(), &question)))
        throw tuva::ResultCodeException(eProxyConnectNoAuth);

    Update([&] { awaited_ = login.get(), asked_ = true; });
    const auto isAnswered = [&] {
        std::scoped_lock lock(mutex_);
        return login->answered;
    };
    const result_t waited = tuva::Guarded(nullptr, [&] {
        while (!isAnswered()) waiter_.Wait(step_.deadline);
    });
    Update([&] { awaited_ = nullptr; });
    if (Failed(waited)) std::ignore = question->Cancel();
    tuva::Check(waited);
    if (!login->credentials) throw tuva::ResultCodeException(eProxyConnectNoAuth);
    return *login->credentials;
}

bool Request::HasEnded() const {
    std::scoped_lock lock(mutex_);
    return ended_;
}

bool Request::AwaitRest(Deadline deadline) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_until(lock, deadline, [&] { return ended_ || (awaited_ && !awaited_->answered); });
}

bool Request::IsAtLogin() const {
    std::scoped_lock lock(mutex_);
    return awaited_ && !awaited_->answered;
}

bool Request::HasAskedForLogin() const {
    std::scoped_lock lock(mutex_);
    return asked_;
}

result_t Request::Wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_ || runner_ == std::this_thread::get_id(); });
    return tuva::sOk;
}

result_t Request::Cancel() {
    waiter_.Cancel();
    return tuva::sOk;
}

result_t Request::GetProgress(std::uint64_t& uploadTotal, std::uint64_t& uploaded,
                              std::uint64_t& downloadTotal, std::uint64_t& downloaded) {
    uploadTotal = counters_.uploadTotal, uploaded = counters_.uploaded;
    downloadTotal = counters_.downloadTotal, downloaded = counters_.downloaded;
    return tuva::sOk;
}

result_t Request::GetEffectiveUrl(tuva::string8_t& url) {
    return tuva::Guarded(nullptr, [&] {
        std::scoped_lock lock(mutex_);
        url = url_;
    });
}

}  // namespace host::http
