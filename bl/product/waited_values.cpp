#include "waited_values.h"

#include "bl/portal/tolk.h"
#include "tuva/host/portal_auth_token.h"
#include "tuva/text.h"

namespace bl::product {
namespace {

using tuva::Check;
using tuva::InterfacePtr;
using tuva::ModuleTracer;
using tuva::result_t;
using tuva::TraceFailure;

constexpr std::uint32_t kTokenTimeoutMs = 10'000;

// Read the answer only after the operation has ended.
class PortalAuthTokenRequest final : public tuva::Implements<tolk::IPortalAuthTokenCallback> {
public:
    explicit PortalAuthTokenRequest(InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {}

    result_t OnCompleted(result_t result, std::string_view token) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "PortalAuthToken operation completed, result: " << tuva::trace::WriteHex32{Code(result)};
        return result_ = tuva::Guarded(tracer_.get(), [&] {
                   if (result == tuva::sOk) token_ = tuva::sensitive_string8_t(token);
                   return result;
               });
    }

    result_t GetAnswer(tuva::string16_t& token) const {
        token.clear();
        return result_ == tuva::sOk ? tuva::text::Utf8ToUtf16(token_.view(), token) : result_;
    }

private:
    const InterfacePtr<tuva::ITracer> tracer_;
    result_t result_ = tuva::eOperationCancelled;  // an operation can end without an answer
    tuva::sensitive_string8_t token_;
};

InterfacePtr<tolk::IPortalAuthTokenProvider> CreateTokenProvider(tuva::IServiceLocator& sl) {
    InterfacePtr<tolk::ITolkClient> tolkClient;
    Check(TraceFailure(ModuleTracer(), tuva::GetInterfaceNoThrow(sl, tolkClient),
                       "tuva::GetInterface(sl, tolkClient.Ref())"));
    InterfacePtr<tolk::IPortalAuthTokenProviderFactory> factory;
    Check(TraceFailure(ModuleTracer(), tuva::GetInterfaceNoThrow(sl, factory),
                       "tuva::GetInterface(sl, tokenProviderFactory.Ref())"));
    InterfacePtr<tolk::IPortalAuthTokenProvider> provider;
    Check(TraceFailure(ModuleTracer(), factory->CreateAuthTokenProvider(tolkClient.get(), provider),
                       "tokenProviderFactory->CreateAuthTokenProvider(tolkClient, tokenProvider)"));
    return provider;
}

}  // namespace

result_t GetPortalAccessToken(tuva::IServiceLocator& locator, tuva::string16_t& token) {
    const auto portal = tuva::TryGet<product_platform::ITolk>(locator);
    if (portal && portal->GetAuthToken(token) == tuva::sOk) return tuva::sOk;

    const auto provider = CreateTokenProvider(locator);
    const auto request = tuva::Make<PortalAuthTokenRequest>(tuva::TryGet<tuva::ITracer>(locator));
    InterfacePtr<tolk::IOperationController> controller;
    Check(provider->RequestToken(request.get(), controller));
    const result_t waited = controller->Wait(kTokenTimeoutMs);
    if (waited == tuva::sOk) return request->GetAnswer(token);
    std::ignore = controller->Cancel();  // otherwise, the client might hold the request beyond the stop
    return waited;
}

result_t VpnProviderModeFacade::RequestMode(tuva::IServiceLocator& locator, vesp::VpnProviderMode& mode,
                                            std::chrono::milliseconds timeout) {
    const auto tracer = tuva::Get<tuva::ITracer>(locator);
    InterfacePtr<vesp::IVpnProviderModeRequester> requester;
    if (const result_t found = tuva::GetInterfaceNoThrow(locator, requester); Failed(found))
        return TraceFailure(tracer.get(), found, "tuva::GetInterface(GetServiceLocator(), requester.Ref())");
    InterfacePtr<tuva::IAsyncController> controller;
    if (const result_t asked = requester->PerformRequest(this, controller); Failed(asked))
        return TraceFailure(tracer.get(), asked, "requester->PerformRequest(this, asyncController.Ref())");

    std::ignore = controller->WaitFor(static_cast<std::uint32_t>(timeout.count()));
    std::scoped_lock lock(mutex_);
    mode = current_;
    return tuva::sOk;
}

result_t VpnProviderModeFacade::OnVpnProviderModeReceived(const vesp::VpnProviderMode& mode) {
    std::scoped_lock lock(mutex_);
    current_ = mode;
    return tuva::sOk;
}

}  // namespace bl::product
