// Creates the facades through which clients use the task manager.
#include "bl/core/package.h"
#include "classes.h"
#include "ostrel/remote_client.h"
#include "tm_client.h"
#include "tuva/host/storage.h"
#include "tuva/windows/process.h"
#include "winapi/sessions.h"

namespace bl::bridge {
namespace {

using namespace ost;
using tuva::InterfacePtr;
using tuva::result_t;
using Facade = InterfacePtr<IOstrelTmFacade>;

// Renames the function that two interfaces share, so that one class can implement both.
struct RemoteUiFacadeFactory : IOstrelTmRemoteUiFacadeFactory {
    result_t CreateTmFacade(Facade& facade) final { return CreateRemoteUiFacade(facade); }
    virtual result_t CreateRemoteUiFacade(Facade& facade) = 0;
};
struct ShellExFacadeFactory : IOstrelTmShellExFacadeFactory {
    result_t CreateTmFacade(Facade& facade) final { return CreateShellExFacade(facade); }
    virtual result_t CreateShellExFacade(Facade& facade) = 0;
};

class PlainMessageReceiver final : public MessageReceiver<IOstrelMessageReceiver> {
public:
    explicit PlainMessageReceiver(tuva::IServiceLocator& locator)
        : MessageReceiver(locator, kPlainReceiverClass, FilteredClients::None) {
        receiver_.AttachClientObject();
    }
};

// Makes facades for user interfaces, other processes and the shell extension. Only the two UI
// paths look up a session and are refused once `clients_` is shut down; only the one that is given
// a process ID registers the client.
class RemoteOstrelClientFactory final
    : public tuva::Implements<RemoteUiFacadeFactory, IOstrelTmUiFacadeFactory, IOstrelTmClientFacadeFactory,
                              ShellExFacadeFactory, IOstrelMessageReceiverFactory, tuva::IShutdown> {
public:
    static constexpr tuva::ClassId kClassId = kRemoteClientFactoryClass;

    explicit RemoteOstrelClientFactory(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)), clients_(locator) {
        // Not fatal: without this interface, GetRemotePeerSessionId() asks the RPC runtime
        // instead.
        const result_t found = tuva::GetInterfaceNoThrow(locator, remoteCall_);
        if (Failed(found)) {
            TUVA_TRACE(tracer_.get(), 500) << "Failed to get remote call state, rc: " << found;
        }
    }

    result_t CreateRemoteUiFacade(Facade& facade) override;
    result_t CreateTmFacade(std::uint32_t processId, Facade& facade) override;
    result_t CreateTmFacade(std::uint32_t processId, const TmClientOptions& options,
                            Facade& facade) override {
        return Create(options.trusted ? client_type::TrustedProcess : client_type::Process, processId,
                      facade);
    }
    result_t CreateShellExFacade(Facade& facade) override {
        return Create(client_type::ShellEx, winapi::GetCurrentProcessId(), facade);
    }
    result_t CreateMessageReceiver(InterfacePtr<IOstrelMessageReceiver>& receiver) override {
        return tuva::Guarded(tracer_.get(), [&] { receiver = tuva::Make<PlainMessageReceiver>(*locator_); });
    }
    result_t Shutdown() override;

private:
    InterfacePtr<RemoteOstrelClient> Make(client_type type, std::uint32_t processId, std::uint64_t session) {
        // The client gets `clients_`, a member of this factory, together with a counted reference
        // to the factory itself. The cast picks one of the several interfaces through which the
        // class reaches IObject.
        return tuva::Make<RemoteOstrelClient>(
            *locator_, type, processId, session, clients_,
            InterfacePtr<tuva::IObject>(static_cast<tuva::IShutdown*>(this)));
    }
    // For clients without a session. It doesn't ask IsRefused(), unlike the UI paths.
    result_t Create(client_type type, std::uint32_t processId, Facade& facade) {
        return tuva::Guarded(tracer_.get(), [&] { facade = Make(type, processId, kNoSession); });
    }
    result_t GetRemotePeerSessionId(std::uint64_t& session);
    bool IsRefused();

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    InterfacePtr<IRemoteCallState> remoteCall_;
    UiClients clients_;
};

bool RemoteOstrelClientFactory::IsRefused() {
    if (!clients_.IsShutDown()) return false;
    TUVA_TRACE(tracer_.get(), 500) << "UI tm facade has been shutdown";
    return true;
}

// Finds the session of whoever is calling. The remote call state is asked first, and its sessions
// are marked in the top bit: ID 2 becomes 0x8000000000000002. Sessions found through the caller's
// process stay plain, so the same number from the two sources doesn't collide.
result_t RemoteOstrelClientFactory::GetRemotePeerSessionId(std::uint64_t& session) {
    constexpr std::uint64_t kFromRemoteCall = std::uint64_t{0x80000000} << 32;
    std::uint32_t id = 0;
    if (remoteCall_) {
        const result_t known = remoteCall_->GetSessionId(id);
        if (known == tuva::sOk) session = kFromRemoteCall | id;
        // Only sFalse goes on to the RPC lookup. Success and real failures both end here.
        if (known != tuva::sFalse) return known;
    }
    winapi::ULONG caller;
    // The null binding stands for the call that this thread is serving, so this works only while
    // an RPC call is being handled. An error such as 5 is returned as 0x80070005.
    if (const winapi::LONG error = winapi::I_RpcBindingInqLocalClientPID(nullptr, &caller))
        return tuva::Result(0x80070000 | static_cast<std::uint32_t>(error));
    const result_t result = tuva::windows::GetSessionIdByPid(caller, id);
    // Also runs if the lookup failed; the caller must check the result before it uses `session`.
    session = id;
    return result;
}

result_t RemoteOstrelClientFactory::CreateRemoteUiFacade(Facade& facade) {
    if (IsRefused()) return tuva::eProhibited;
    std::uint64_t session = kNoSession;
    const result_t known = TUVA_TRY(tracer_.get(), GetRemotePeerSessionId(session));
    if (Failed(known)) return known;
    // The caller is known by its session only, hence process ID 0.
    return tuva::Guarded(tracer_.get(), [&] { facade = Make(client_type::Ui, 0, session); });
}

// Creates the client first and registers it second. `facade` is set only if both succeed, so a
// caller never gets an unregistered client.
result_t RemoteOstrelClientFactory::CreateTmFacade(std::uint32_t processId, Facade& facade) {
    if (IsRefused()) return tuva::eProhibited;
    return tuva::Guarded(tracer_.get(), [&] {
        std::uint32_t session;
        // A process without a session that can be found ends the lambda here, before any client
        // exists.
        tuva::Check(tuva::windows::GetSessionIdByPid(processId, session));
        const auto client = Make(client_type::Ui, processId, session);
        // Has its own guard so that an exception during registration becomes a result. Otherwise
        // it would leave the outer lambda and skip Refuse().
        const result_t registered = TUVA_TRY(tracer_.get(), tuva::Guarded(tracer_.get(), [&] {
                                                 return clients_.RegisterUiClient(processId, session);
                                             }));
        if (Succeeded(registered)) {
            facade = client;
        } else {
            // The client already exists, so it has to be told that it was turned down before the
            // last reference goes.
            client->Refuse();
        }
        return registered;
    });
}

result_t RemoteOstrelClientFactory::Shutdown() {
    TUVA_TRACE(tracer_.get(), 700) << "Shutdown remote Ostrel client factory";
    // IsRefused() reads this state, so later requests for UI facades get eProhibited.
    clients_.Shutdown();
    return tuva::sOk;
}

}  // namespace

// A constant has internal linkage by default; `extern` makes this one visible to other source
// files.
extern const product_platform::ServiceObject kRemoteClientFactory =
    product_platform::ServiceObject::Of<RemoteOstrelClientFactory>();

}  // namespace bl::bridge
