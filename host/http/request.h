// An HTTP request, including its redirects, proxies, and their logins.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "exchange.h"
#include "host/framework/thread_pool.h"
#include "tuva/host/proxy.h"
#include "tuva/service_locator.h"

namespace host::http {

class Request final
    : public tuva::Implements<IHttpRequestController, IHttpRequestProgress, IHttpRedirectInfo> {
public:
    // Throws 0x80000046 if the method or a header is invalid. An invalid URL makes `Run` fail.
    Request(tuva::IServiceLocator& locator, std::u16string_view url, const RequestParams& params,
            const HttpMethod* method, tuva::IIO* body, tuva::IIO* target,
            tuva::InterfacePtr<IServerCertificateVerifier> verifier);

    // Runs once, on the calling thread. Releases the caller's objects before the request counts as ended.
    using Report = std::function<void(tuva::result_t result, const HttpResponse& response)>;
    void Run(Report report) noexcept;

    bool HasEnded() const;
    // Waits until the request has ended or needs a proxy login. Returns false at the deadline.
    bool AwaitRest(Deadline deadline) const;
    bool IsAtLogin() const;
    bool HasAskedForLogin() const;

    tuva::result_t Wait() override;
    tuva::result_t Cancel() override;
    tuva::result_t GetProgress(std::uint64_t& uploadTotal, std::uint64_t& uploaded,
                               std::uint64_t& downloadTotal, std::uint64_t& downloaded) override;
    tuva::result_t GetEffectiveUrl(tuva::string8_t& url) override;

private:
    class Login;

    HttpResponse FollowRedirects();
    void Redirect(const Answer& answer);
    Answer Send();
    Answer SendThrough(ProxyServer proxy, IProxyDetector& detector);
    ProxyAuth AskForLogin(const ProxyServer& refused);
    template <class Change>
    void Update(Change change);

    tuva::IServiceLocator& locator_;  // valid until the request ends
    const std::uint16_t maxRedirects_;
    Step step_;
    Counters counters_;
    Waiter waiter_;

    mutable std::mutex mutex_;  // guards the rest
    mutable std::condition_variable changed_;
    std::string url_;  // after the redirects so far
    std::thread::id runner_;
    const Login* awaited_ = nullptr;
    bool asked_ = false;
    bool ended_ = false;
};

}  // namespace host::http
