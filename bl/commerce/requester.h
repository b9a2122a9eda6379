// Answers requests from a cache, or else with one call to a server at a time.
//
// The Source defines the request and the cache. It's made from the locator and the tracer, is called on any
// thread, and has
//
//   the types Params, Response, and Payload; kName, for traces; kDateForm
//   std::optional<Payload> GetFromCache(const Params&)
//   tolk::RestRequest BuildRequest(const Params&)
//   Payload UpdateCacheAndGetPayload(std::optional<Response>, const tolk::RestHeaders&, const Params&)
#pragma once

#include <mutex>

#include "bl/commerce/request.h"
#include "bl/core/logic_base.h"
#include "response_body.h"
#include "rest_call.h"

namespace bl::commerce {

template <class Source>
class BaseRequester final : tuva::Implements<IRestResponseSink> {
public:
    using Params = typename Source::Params;
    using Payload = typename Source::Payload;
    using Callback = product_platform::IRequestCallback<Payload>;

    explicit BaseRequester(const product_platform::LogicBase& owner)
        : locator_(*owner.context().locator),
          tracer_(tuva::MakePrefixedTracer(tuva::InterfacePtr(owner.tracer()), Source::kName)),
          source_(locator_, tracer()) {}
    ~BaseRequester() override { proxy_->Detach(); }

    tuva::ITracer* tracer() const { return tracer_.get(); }

    // If this throws, the callback isn't called.
    void Request(const Params& params, Callback* callback, product_platform::RequestHandle& handle) {
        if (!callback) throw tuva::InvalidArgumentException(u"There is no callback");
        if (const std::optional<Payload> cached = source_.GetFromCache(params)) {
            handle.reset();
            return Tell(tracer_, [&] { return callback->OnResult(*cached); });
        }

        TUVA_TRACE(tracer(), 700)
            << "Cannot get payload for the provided request from cache. Have to make a REST call";
        Begin(params, callback);
        try {
            const tolk::RestRequest request = source_.BuildRequest(params);
            const auto receiver = MakeRestResponseCallback(locator_, tracer_, proxy_);
            TUVA_TRACE(tracer(), 700) << "Calling IRestClientAsync->GetAsync";
            if (!client_) client_ = CreateRestClient(locator_);
            tuva::Check(client_->GetAsync(request, receiver.get(), handle));
        } catch (...) {
            TUVA_TRACE(tracer(), 300) << "Failed to make a request";
            TakeCaller();
            End();
            throw;
        }
    }

private:
    struct Caller {
        Params params;
        tuva::InterfacePtr<Callback> callback;
    };

    tuva::result_t OnRestResponse(tuva::result_t result, std::string_view body,
                                  const tolk::RestHeaders& headers) override {
        const Caller caller = TakeCaller();
        if (!caller.callback) return tuva::sOk;

        Payload payload;
        if (Succeeded(result))
            result = tuva::Guarded(tracer(), [&] {
                std::optional<typename Source::Response> response;
                if (!body.empty())
                    response = ReadBody<typename Source::Response>(locator_, body, Source::kDateForm);
                payload = source_.UpdateCacheAndGetPayload(std::move(response), headers, caller.params);
            });
        End();
        Tell(tracer_, [&] {
            return Failed(result) ? caller.callback->OnError(result) : caller.callback->OnResult(payload);
        });
        return tuva::sOk;
    }

    // The callback may throw, or release the logic and this object with it.
    static void Tell(tuva::InterfacePtr<tuva::ITracer> tracer, const auto& call) {
        std::ignore = tuva::Guarded(tracer.get(), call);
    }

    void Begin(const Params& params, Callback* callback) {
        Caller caller{params, tuva::InterfacePtr(callback)};
        std::scoped_lock lock(mutex_);
        if (std::exchange(active_, true))
            throw tuva::ResultCodeException(tuva::eNotReady,
                                            u"There is an active request. Cannot make a new one");
        caller_ = std::move(caller);
    }
    Caller TakeCaller() {
        std::scoped_lock lock(mutex_);
        return std::exchange(caller_, {});
    }
    void End() {
        std::scoped_lock lock(mutex_);
        active_ = false;
    }

    tuva::IServiceLocator& locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    Source source_;
    const tuva::InterfacePtr<CallbackProxy> proxy_ =
        tuva::Make<CallbackProxy>(static_cast<IRestResponseSink*>(this));
    tuva::InterfacePtr<tolk::IRestClientAsync> client_;  // set once, by the active request

    std::mutex mutex_;     // guards the members below
    bool active_ = false;  // until the request's answer is processed
    Caller caller_;        // until the request's answer arrives
};

}  // namespace bl::commerce
