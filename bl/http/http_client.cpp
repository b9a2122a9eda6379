#include "bl/http/http_client.h"

#include <deque>
#include <thread>

#include "bl/core/thread_pool.h"
#include "bl/http/http_client_factory.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

using namespace network_services;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kProgressPeriodMs = 1000;
constexpr std::size_t kMostSamples = 5;
constexpr int kLongestSilence = 300;  // in periods, so that a sleep of the machine doesn't count

// Estimates the remaining time, and cancels requests to silent servers. Used only on the client's thread.
class HttpProgressSampler {
public:
    HttpProgressSampler(HttpClient::Progress report, IHttpRequestController& controller)
        : report_(std::move(report)), controller_(&controller) {
        tuva::Check(controller.QueryInterface(IHttpRequestProgress::kIid, counters_.PutVoid()));
    }

    void Sample(tuva::ITracer* tracer) {
        std::uint64_t uploadTotal = 0, uploaded = 0, downloadTotal = 0, downloaded = 0;
        tuva::Check(counters_->GetProgress(uploadTotal, uploaded, downloadTotal, downloaded));
        const std::uint64_t transferred = uploaded + downloaded, total = uploadTotal + downloadTotal;
        silence_ = transferred == samples_.front() ? silence_ + 1 : 0;
        if (IsSilent()) std::ignore = controller_->Cancel();
        samples_.push_front(transferred);
        if (samples_.size() > kMostSamples) samples_.pop_back();
        const std::int32_t eta = Estimate(total);
        TUVA_TRACE(tracer, 700) << "HttpClient\tProgress: " << transferred << "/" << total
                                << " bytes; eta: " << eta << " milliseconds";
        report_(transferred, total, eta);
    }
    bool IsSilent() const { return silence_ >= kLongestSilence; }

private:
    std::int32_t Estimate(std::uint64_t total) const {
        const std::uint64_t newest = samples_.front(), oldest = samples_.back();
        // The byte count restarts if a body is sent again.
        const std::uint64_t rate =
            (newest - std::min(newest, oldest)) / ((samples_.size() - 1) * kProgressPeriodMs);
        if (total == 0 || rate == 0) return -1;
        const std::uint64_t left = total - std::min(total, newest);
        return std::min<std::uint64_t>(left / rate, std::numeric_limits<std::int32_t>::max());
    }

    const HttpClient::Progress report_;
    const InterfacePtr<IHttpRequestController> controller_;
    InterfacePtr<IHttpRequestProgress> counters_;
    std::deque<std::uint64_t> samples_{0};  // newest first
    int silence_ = 0;
};

// Calls `tick` every second until its destructor returns.
class HttpProgressReporter {
public:
    HttpProgressReporter(tuva::IServiceLocator& locator, std::function<int()> tick)
        : timer_(tuva::Get<tuva::ITimer>(locator)), tick_(MakeTask(std::move(tick))) {
        tuva::Check(timer_->SetRepeated(tick_.get(), kProgressPeriodMs));
    }
    ~HttpProgressReporter() { std::ignore = timer_->CancelAndWait(tick_.get()); }

private:
    const InterfacePtr<tuva::ITimer> timer_;
    const InterfacePtr<tuva::IRunnable> tick_;
};

}  // namespace

// The host and the tasks hold references, so it may outlive its client.
class HttpRequestSink final : public tuva::Implements<IHttpRequestCallback> {
public:
    explicit HttpRequestSink(tuva::IServiceLocator& locator)
        : environment_(locator), pool_(CreateThreadPool(locator, {0, 1, 0xFFFFFFFF, 0, false})) {}

    // Calls the host under the lock, so that the request can't end before it's recorded.
    void Start(IHttpClient& client, std::u16string_view url, const RequestParams& params, HttpMethod method,
               tuva::IIO* body, tuva::IIO* target, HttpClient::Completion completion,
               HttpClient::Progress progress) {
        tuva::Check(completion != nullptr);
        std::unique_lock lock(mutex_);
        tuva::Check(!controller_ && !closed_);
        InterfacePtr<IHttpRequestController> controller;
        tuva::Check(client.Start(url, params, &method, body, target, this, controller));
        controller_ = controller;
        try {
            auto sampler = std::make_shared<HttpProgressSampler>(std::move(progress), *controller);
            reporter_.emplace(*environment_.locator, [this, sampler] {
                return Queue([this, sampler] { sampler->Sample(tracer()); }), 0;
            });
            callbacks_ = {std::move(completion), std::move(sampler)};
        } catch (...) {
            // Wait for this request's end, or it would be mistaken for the next one's.
            lock.unlock();
            EndRequest();
            throw;
        }
    }

    void Cancel() {
        if (const auto controller = GetController()) std::ignore = controller->Cancel();
    }

    void Close() {
        {
            std::scoped_lock lock(mutex_);
            closed_ = true;
        }
        EndRequest();
        std::ignore =
            poolThread_ == std::this_thread::get_id() ? pool_->CancelQueuedTasks() : pool_->WaitForAllTasks();
    }

    result_t OnCompleted(std::u16string_view url, const HttpResponse& response) override {
        return tuva::Guarded(tracer(), [&] {
            Complete(response.status < 300 ? tuva::sOk : tuva::eUnspecifiedError, EffectiveUrl(url),
                     response.contentType);
        });
    }
    result_t OnFailed(std::u16string_view url, result_t error) override {
        return tuva::Guarded(tracer(), [&] { Complete(error, tuva::string16_t(url), {}); });
    }

private:
    struct Callbacks {
        HttpClient::Completion completion;
        std::shared_ptr<HttpProgressSampler> sampler;
    };

    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    InterfacePtr<IHttpRequestController> GetController() {
        std::scoped_lock lock(mutex_);
        return controller_;
    }

    void EndRequest() {
        const auto controller = GetController();
        if (!controller) return;
        std::ignore = controller->Cancel();
        std::ignore = controller->Wait();
        std::scoped_lock lock(mutex_);
        reporter_.reset();
        controller_.reset();
    }

    tuva::string16_t EffectiveUrl(std::u16string_view requested) {
        tuva::string16_t url(requested);
        const auto controller = GetController();
        InterfacePtr<IHttpRedirectInfo> redirectInfo;
        if (!controller ||
            Failed(tuva::TraceFailure(
                tracer(), controller->QueryInterface(IHttpRedirectInfo::kIid, redirectInfo.PutVoid()),
                "tuva::QueryInterface(GetController(), redirectInfo.Ref())")))
            return url;
        tuva::string8_t effective;
        result_t result = redirectInfo->GetEffectiveUrl(effective);
        if (Succeeded(result)) result = tuva::text::Utf8ToUtf16(effective, url);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 500) << "Failed to get effective url: " << result;
        }
        return url;
    }

    void Complete(result_t result, const tuva::string16_t& url, const tuva::string8_t& contentType) {
        std::scoped_lock lock(mutex_);
        if (!tuva::Expect(tracer(), controller_ != nullptr, "m_controller")) return;
        tuva::Check(reporter_.has_value());
        reporter_.reset();
        controller_.reset();
        Queue([=, this, callbacks = std::exchange(callbacks_, {})]() mutable {
            // Release the callbacks, which may own the client, while still within this task.
            const Callbacks last = std::exchange(callbacks, {});
            if (result == tuva::eOperationCancelled && last.sampler->IsSilent())
                result = tuva::eOperationTimeout;
            TUVA_TRACE(tracer(), 700)
                << "HttpClient\tRequest completed with status code " << tuva::trace::WriteHex32{Code(result)}
                << "; received response content-type: '" << contentType << "'; effective url: " << url;
            last.completion(result, tuva::text::ToLowerAscii(contentType), url);
        });
    }

    template <class Work>
    void Queue(Work work) {
        const auto task = MakeTask([self = InterfacePtr(this), work = std::move(work)]() mutable {
            self->poolThread_ = std::this_thread::get_id();
            std::ignore = tuva::Guarded(self->tracer(), work);
            self->poolThread_ = std::thread::id();
            return 0;
        });
        tuva::Check(pool_->AddTask(task.get()));
    }

    const tuva::ObjectEnvironment environment_;
    const InterfacePtr<tuva::IThreadPool> pool_;
    std::atomic<std::thread::id> poolThread_;  // set while a callback runs

    std::mutex mutex_;  // guards the members below
    bool closed_ = false;
    InterfacePtr<IHttpRequestController> controller_;  // null when idle
    std::optional<HttpProgressReporter> reporter_;
    Callbacks callbacks_;
};

HttpClient::HttpClient(tuva::IServiceLocator& locator, tuva::ClassId clsid, bool verifyCertificates)
    : locator_(&locator),
      clsid_(clsid),
      verifyCertificates_(verifyCertificates),
      sink_(tuva::Make<HttpRequestSink>(locator)) {}

HttpClient::~HttpClient() {
    sink_->Close();
}

void HttpClient::Get(std::u16string_view url, tuva::IIO* target, Completion completion, Progress progress,
                     const RequestParams& params) {
    sink_->Start(HostClient(), url, params, HttpMethod::Get, nullptr, target, std::move(completion),
                 std::move(progress));
}

void HttpClient::Post(std::u16string_view url, tuva::IIO* body, Completion completion, Progress progress) {
    sink_->Start(HostClient(), url, {}, HttpMethod::Post, body, nullptr, std::move(completion),
                 std::move(progress));
}

void HttpClient::Cancel() {
    sink_->Cancel();
}

IHttpClient& HttpClient::HostClient() {
    std::scoped_lock lock(clientLock_);
    if (!client_)
        client_ = verifyCertificates_ ? HttpClientFactory::CreateHttpClient(*locator_, clsid_)
                                      : HttpClientFactory::GetHttpClient(*locator_, clsid_);
    return *client_;
}

}  // namespace product_platform
