// Tokens that let the product's links open the portal.
#include "host/portal/portal_client.h"
#include "host/process/host.h"
#include "services.h"
#include "tuva/guid.h"
#include "tuva/host/portal_auth_token.h"

namespace host::portal {
namespace {

using namespace tolk;
using tuva::InterfacePtr;
using tuva::result_t;

// Is both the factory and the provider: a provider needs no state besides the client, so the
// factory hands out itself.
class AuthTokens final : public tuva::Implements<IPortalAuthTokenProviderFactory, IPortalAuthTokenProvider> {
public:
    explicit AuthTokens(Host& host) : client_(host.Get<PortalClient>()) {}

    result_t CreateAuthTokenProvider(ITolkClient* client,
                                     InterfacePtr<IPortalAuthTokenProvider>& provider) override {
        provider.reset();
        // Refuses null as well as any client but the host's own.
        if (client != &client_) return tuva::eInvalidArgument;
        return provider = InterfacePtr<IPortalAuthTokenProvider>(this), tuva::sOk;
    }

    result_t RequestToken(IPortalAuthTokenCallback* callback,
                          InterfacePtr<IOperationController>& controller) override {
        controller.reset();
        if (!callback) return tuva::eInvalidArgument;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            controller = client_.Operate([&client = client_, caller = InterfacePtr(callback)] {
                tuva::string8_t token;
                // This inner guard turns an exception into a result, so that the callback still
                // gets its answer. The outer guard covers just the start of the operation.
                const result_t result = tuva::Guarded(tuva::ModuleTracer(), [&] {
                    ConnectionStatus status{};
                    tuva::Check(client.GetConnectionStatus(status));
                    // The status is checked when the operation runs, not when the token is
                    // requested, because the connection may change in between.
                    if (status != ConnectionStatus::Connected) return tuva::eNotReady;
                    // Each successful request gets a new GUID. After a failure the token stays
                    // empty.
                    return token = tuva::FormatGuid(tuva::NewGuid()), tuva::sOk;
                });
                std::ignore = caller->OnCompleted(result, token);
            });
        });
    }

private:
    PortalClient& client_;
};

}  // namespace

void ServeAuthTokens(Host& host) {
    host.Serve<AuthTokens>();
}

}  // namespace host::portal
