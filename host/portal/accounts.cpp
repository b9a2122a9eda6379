// Services for signing in, and for moving anonymous registrations to accounts.
#include "host/portal/portal_client.h"
#include "host/process/host.h"
#include "services.h"
#include "tuva/host/portal_performers.h"

namespace host::portal {
namespace {

using namespace tolk;
using tuva::InterfacePtr;
using tuva::result_t;

// Moves one anonymous registration to an account. `move_` decides how, so both kinds of performer
// share the steps around it.
class Performer final : public tuva::Implements<IDeanonymizationPerformer> {
public:
    using Move = std::function<PortalMoveResult(std::string_view id)>;

    Performer(PortalClient& client, Move move) : client_(&client), move_(std::move(move)) {}

    result_t Start(std::string_view id, IDeanonymizationPerformerCallback* callback,
                   InterfacePtr<IOperationController>& controller) override {
        // Cleared first, so that a failed call leaves no earlier controller with the caller.
        controller.reset();
        if (!callback) return tuva::eInvalidArgument;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            tuva::Check(client_->Start());  // reports the connection before the move
            // The operation may run after `Start` has returned, so it owns a copy of the ID and a
            // reference to the callback.
            controller =
                client_->Operate([move = move_, id = std::string(id), caller = InterfacePtr(callback)] {
                    const auto [result, mayRetry] = move(id);
                    // The callback hears either of failure or of completion. `mayRetry` matters
                    // only for a failure, and the callback's own result changes nothing.
                    std::ignore = Failed(result) ? caller->OnFailed(result, mayRetry) : caller->OnCompleted();
                });
        });
    }

private:
    const InterfacePtr<PortalClient> client_;
    const Move move_;
};

// Answers the product's requests around accounts. Signing in goes straight to the server, while
// the other work runs as operations of the portal client. Both are held by reference, so the host
// must keep them for as long as this object and its operations exist.
class Accounts final : public tuva::Implements<IAccountAccessor, IDeanonymizationPerformerFactory,
                                               IAnonymousIdPerformerFactory> {
public:
    explicit Accounts(Host& host) : server_(host.Get<PortalServer>()), client_(host.Get<PortalClient>()) {}

    result_t CreateSignInSession(ISignInSessionCallback* callback,
                                 InterfacePtr<IOperationController>& controller) override {
        return server_.CreateSignInSession(callback, controller);
    }

    result_t GetUisDiscoveryExternalIdentityProvidersAsync2(
        const UisDiscoveryRequest&, IUisDiscoveryCallback* callback,
        InterfacePtr<IOperationController>& controller) override {
        controller.reset();
        if (!callback) return tuva::eInvalidArgument;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            controller = client_.Operate([&server = server_, caller = InterfacePtr(callback)] {
                // The setup can make the discovery fail. The callback is called in that case too,
                // with the failure and an empty list.
                const result_t result = server.Read(&PortalSetup::signOnResult);
                tuva::vector_t<ExternalIdentityProvider> providers;
                if (Succeeded(result))
                    for (const PortalSignOnProvider& one : server.Read(&PortalSetup::signOnProviders))
                        providers.push_back({.id = one.id,
                                             .isHidden = one.isHidden,
                                             .isAvailable = one.isAvailable,
                                             .authorizeUrl = one.authorizeUrl,
                                             .authUnavailableHelpUrl = one.helpUrl});
                std::ignore = caller->OnResult(result, providers);
            });
        });
    }

    // Creates a performer that gives up the anonymous registration in favor of the account behind
    // the token. The performer keeps its own copy of the token, because the view may not outlast
    // this call.
    result_t CreatePerformer(ITolkClient* client, std::string_view token,
                             InterfacePtr<IDeanonymizationPerformer>& performer) override {
        return Create(client, performer,
                      [&own = client_, token = tuva::sensitive_string8_t(token)](std::string_view id) {
                          return own.LeaveAnonymousRegistration(id, token);
                      });
    }
    // Without a token, the performer gives the existing anonymous registration a name instead of
    // leaving it.
    result_t CreatePerformer(ITolkClient* client,
                             InterfacePtr<IDeanonymizationPerformer>& performer) override {
        return Create(client, performer,
                      [&own = client_](std::string_view id) { return own.NameAnonymousRegistration(id); });
    }

private:
    result_t Create(ITolkClient* client, InterfacePtr<IDeanonymizationPerformer>& performer,
                    const Performer::Move& move) {
        performer.reset();
        // Performers work with this host's client, so any other client is refused, and so is null.
        if (client != &client_) return tuva::eInvalidArgument;
        // `move` is copied into the performer, which can therefore be started after the factory
        // call has ended.
        return tuva::Guarded(tuva::ModuleTracer(), [&] { performer = tuva::Make<Performer>(client_, move); });
    }

    PortalServer& server_;
    PortalClient& client_;
};

}  // namespace

void ServeAccounts(Host& host) {
    host.Serve<Accounts>();
}

}  // namespace host::portal
