/*
 * Simulates the client of a VPN service: it answers the product's requests from a `VpnSetup` and
 * records what the product ordered in `VpnOrders`. Both are in a `VpnWorld`, which the client
 * shares with its tunnels and guards with one mutex. A call takes the lock, reads or changes the
 * world, and posts answers to a pool with one thread, so sinks are called later, in order, and
 * without the lock. A `Connection` is the caller's handle of a `VpnTunnel`, which reports its
 * states the same way. The host steers the simulation by changing the setup, releasing held
 * answers, and disturbing the newest tunnel.
 */
#include "host/vpn/vpn_client.h"

#include <algorithm>

#include "vpn_tunnel.h"
#include "winapi/network.h"

namespace host {
namespace {

using namespace vpn_client_facade;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string8_t;

// Runs an operation under the lock, and converts exceptions to results.
template <class Action>
result_t Locked(VpnWorld& world, Action action) {
    // The lock is inside the guarded function, so an exception releases it before it's converted.
    // Actions that return nothing leave the result to `Guarded`.
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(world.mutex);
        return action();
    });
}

// --- Connections --------------------------------------------------------------------------------------

// The module's reference to a tunnel. Events and timers refer to the tunnel itself, and don't delay its end.
class Connection final
    : public tuva::Implements<tuva::IVpnServiceConnection, tuva::IVpnServiceSplitTunneling> {
public:
    // Requires the world's lock, which `CreateConnection` holds, because the new tunnel registers
    // itself as the newest one.
    Connection(std::shared_ptr<VpnWorld> world, const ConnectionSettings& settings, VpnTunnel::Events events)
        : world_(std::move(world)),
          tunnel_(std::make_shared<VpnTunnel>(world_, settings, std::move(events))) {}

    // `released` is declared before the lock and so is destroyed after it. The sink's last release
    // can run the module's code, which could call the client again and would then wait for the
    // same mutex.
    ~Connection() override {
        VpnTunnel::Events released;
        std::scoped_lock lock(world_->mutex);
        released = tunnel_->End();
    }

    result_t Connect() override {
        return Locked(*world_, [&] { return tunnel_->Connect(); });
    }
    result_t GetConnectionInfo(ConnectionInfo& info) override {
        return Locked(*world_, [&] { info = tunnel_->info(); });
    }
    result_t Disconnect(vesp::ConnectionStateReason reason) override {
        return Locked(*world_, [&] { tunnel_->Disconnect(reason); });
    }
    result_t BlockInternetTraffic() override {
        return Locked(*world_, [&] { return tunnel_->BlockTraffic(); });
    }
    // The setup decides the result. If it's a failure, the tunnel and the recorded orders stay as
    // they are. A success changes the settings but not the places in `info`, which are chosen at
    // the next `Connect`.
    result_t ApplySettingsUpdate(const ConnectionSettingsUpdate& update) override {
        return Locked(*world_, [&] {
            const result_t result = world_->setup.results.applySettingsUpdate;
            if (Succeeded(result)) world_->orders.connection = tunnel_->Update(update);
            return result;
        });
    }
    result_t PrepareToConnect() override {
        return Locked(*world_, [&] {
            // The call is counted even if the setup lets it fail.
            ++world_->orders.preparationsToConnect;
            return world_->setup.results.prepareToConnect;
        });
    }
    result_t SetSplitTunnelingSettings(const SplitTunnelingSettings& settings) override {
        return Locked(*world_, [&] {
            const result_t result = world_->setup.results.setSplitTunneling;
            if (Succeeded(result)) world_->orders.connection = tunnel_->Update(settings);
            return result;
        });
    }

private:
    // Must be declared before `tunnel_`, whose initializer already uses it.
    const std::shared_ptr<VpnWorld> world_;
    const std::shared_ptr<VpnTunnel> tunnel_;
};

// --- Requests -----------------------------------------------------------------------------------------

// The response or `Cancel` ends the request, whichever takes the sink first.
template <class Sink>
class PendingRequest final : public tuva::Implements<tuva::IVpnServiceRequest> {
public:
    explicit PendingRequest(Sink* sink) : sink_(sink) {}

    // Returns `sFalse` if the answer has already taken the sink, which may still be in use on the
    // pool's thread then. Otherwise returns `sOk`, also when repeated. The sink is released after
    // the lock, because `released` is declared first.
    result_t Cancel() override {
        InterfacePtr<Sink> released;
        std::scoped_lock lock(mutex_);
        released = std::move(sink_);
        return answered_ ? tuva::sFalse : tuva::sOk;
    }

    // Returns null if `Cancel` came first, and the answer is then dropped. Call it once per
    // request: a second call would find no sink and clear `answered_`.
    InterfacePtr<Sink> TakeForAnswer() {
        std::scoped_lock lock(mutex_);
        answered_ = sink_ != nullptr;
        return std::move(sink_);
    }

private:
    std::mutex mutex_;
    InterfacePtr<Sink> sink_;
    bool answered_ = false;
};

// Groups the servers that offer the profile by region, in the order in which the regions first
// appear. For example, servers in DE, NL, and DE give DE with two locations, then NL with one.
// Region codes must be equal here, while `FindPlace` ignores their case. An unknown profile gives
// an empty list.
ProfileRegions RegionsOf(const VpnSetup& setup, const string8_t& profile) {
    Regions regions;
    for (const VpnServer& server : setup.servers) {
        if (std::ranges::count(server.profiles, profile) == 0) continue;
        const auto known = std::ranges::find(regions, server.region, &RegionRecord::code);
        // The reference is valid until `regions` grows again, so it must not be kept beyond this
        // round.
        RegionRecord& region =
            known != regions.end() ? *known : regions.emplace_back(RegionRecord{server.region});
        region.locations.push_back({server.id, server.city, server.type, server.profiles, server.infraFlag});
    }
    return {profile, regions};
}

// Lists each profile name once, in the order of its first use by a server.
Profiles ProfilesOf(const VpnSetup& setup) {
    Profiles profiles;
    for (const VpnServer& server : setup.servers)
        for (const string8_t& name : server.profiles)
            if (std::ranges::count(profiles, name, &ProfileRecord::name) == 0) profiles.push_back({name});
    return profiles;
}

// The locale must match exactly. If a nonempty locale has no offers, the fallback locale is tried;
// an empty one isn't tried again, which ends the recursion.
ProviderSettingsList ProvidersOf(const VpnSetup& setup, const string8_t& locale) {
    ProviderSettingsList providers;
    for (const VpnProviderOffer& offer : setup.providers)
        if (offer.locale == locale) providers.push_back({offer.provider, 0, offer.flag, offer.salesDisabled});
    return providers.empty() && !locale.empty() ? ProvidersOf(setup, "") : providers;
}

}  // namespace

// The world keeps `timer` by reference, so the timer must outlive the tunnels that still use it.
VpnClient::VpnClient(tuva::ITimer& timer, tuva::IThreadPoolFactory& pools)
    : world_(new VpnWorld{.timer = timer}) {
    // A single thread keeps the posted calls in order. With more threads, a sink could hear of a
    // later state first.
    tuva::Check(pools.CreateThreadPool({.maximumThreads = 1}, world_->thread));
    // Receives the world as a raw pointer and takes the lock itself, because the system calls it
    // outside the client's functions.
    const auto onChange = [](void* world, winapi::MIB_IPINTERFACE_ROW*, winapi::MIB_NOTIFICATION_TYPE) {
        auto& changed = *static_cast<VpnWorld*>(world);
        std::scoped_lock lock(changed.mutex);
        if (changed.newestTunnel) changed.newestTunnel->OnNetworkChange();
    };
    // No initial notification is requested, so the callback reports later changes only.
    tuva::Check(winapi::NotifyIpInterfaceChange(winapi::kAfUnspec, onChange, world_.get(), winapi::FALSE,
                                                &networkChanges_) == 0);
}

// The notifications must end before the client gives up its share of the world, because the
// callback doesn't own it. Connections can outlive the client, since they share the world.
VpnClient::~VpnClient() {
    winapi::CancelMibChangeNotify2(networkChanges_);
}

void VpnClient::Start(const tuva::VpnClientSettings& settings) {
    std::scoped_lock lock(world_->mutex);
    world_->orders.start = settings;
}

// The response contains what the servers knew at the time of the request.
template <class Sink, class Answer>
result_t VpnClient::Ask(VpnRequestFate VpnSetup::* fateOf, Sink* sink, Request& request, Answer answerOf) {
    // An earlier request is released before the lock is taken, and a refused call leaves `request`
    // empty.
    request.reset();
    if (!sink) return tuva::eInvalidArgument;
    return Locked(*world_, [&] {
        // A refusal is returned at once, and the sink hears nothing. An `error`, in contrast, lets
        // the call succeed and reaches the sink later through `OnError`.
        const VpnRequestFate& fate = world_->setup.*fateOf;
        if (Failed(fate.refusal)) return fate.refusal;
        const auto pending = tuva::Make<PendingRequest<Sink>>(sink);
        request = pending;
        // The answer is computed now, under the lock, so later changes of the setup don't affect
        // it. The function shares ownership of the request: releasing the request doesn't stop the
        // answer, but `Cancel` does.
        auto deliver = [pending, error = fate.error, answer = answerOf(world_->setup)] {
            if (const auto receiver = pending->TakeForAnswer())
                std::ignore = Failed(error) ? receiver->OnError(error) : receiver->OnResult(answer);
        };
        if (fate.held) {
            world_->heldAnswers.push_back(std::move(deliver));
        } else {
            world_->Post(std::move(deliver));
        }
        return tuva::sOk;
    });
}

result_t VpnClient::RequestProfileRegions(const string8_t& profile, tuva::IRegionsResultSink* sink,
                                          Request& request) {
    // Capturing `profile` by reference is enough, because `Ask` computes the answer before it
    // returns.
    return Ask(&VpnSetup::regionsRequests, sink, request,
               [&](const VpnSetup& setup) { return RegionsOf(setup, profile); });
}

result_t VpnClient::RequestAvailableProfiles(tuva::IProfilesResultSink* sink, Request& request) {
    return Ask(&VpnSetup::profilesRequests, sink, request, ProfilesOf);
}

result_t VpnClient::RequestFeatures(tuva::IFeaturesResultSink* sink, Request& request) {
    return Ask(&VpnSetup::featuresRequests, sink, request, std::mem_fn(&VpnSetup::features));
}

// The parameters are ignored: the answer is the setup's known problem whatever is asked.
result_t VpnClient::RequestProblems(const KnownProblemsParams&, tuva::IKnownProblemsResultSink* sink,
                                    Request& request) {
    return Ask(&VpnSetup::problemsRequests, sink, request, std::mem_fn(&VpnSetup::knownProblem));
}

result_t VpnClient::RequestProviderSettings(const ProviderSettingsParams& params,
                                            tuva::IProviderSettingsResultSink* sink, Request& request) {
    return Ask(&VpnSetup::providersRequests, sink, request,
               [&](const VpnSetup& setup) { return ProvidersOf(setup, params.locale); });
}

result_t VpnClient::CreateConnection(const ConnectionSettings& settings,
                                     tuva::IVpnServiceConnectionEvents* events,
                                     InterfacePtr<tuva::IVpnServiceConnection>& connection) {
    // Must happen before the lock is taken: releasing the last reference to a `Connection` runs
    // its destructor, which locks the same mutex.
    connection.reset();
    if (!events) return tuva::eInvalidArgument;
    return Locked(*world_, [&] {
        world_->orders.connection = settings;
        ++world_->orders.connectionsCreated;
        connection = tuva::Make<Connection>(world_, settings, VpnTunnel::Events(events));
    });
}

// The protocol is recorded even if the setup lets the call fail.
result_t VpnClient::PrepareProtocol(vesp::VpnProtocol protocol) {
    return Locked(*world_, [&] {
        world_->orders.preparedProtocol = protocol;
        return world_->setup.results.prepareProtocol;
    });
}

// Tunnels name this provider in the reconnection attempts they report from now on.
result_t VpnClient::SetPreferredVpnProvider(VpnProvider provider) {
    return Locked(*world_, [&] { world_->orders.provider = provider; });
}

// `change` runs under the lock, so it must not call the client, which would lock the mutex again.
void VpnClient::Change(const std::function<void(VpnSetup&)>& change) {
    std::scoped_lock lock(world_->mutex);
    change(world_->setup);
}

// Posts the held answers in the order of their requests and leaves the list empty. Answers to
// canceled requests do nothing.
void VpnClient::AnswerHeldRequests() {
    std::scoped_lock lock(world_->mutex);
    for (auto& deliver : std::exchange(world_->heldAnswers, {})) world_->Post(std::move(deliver));
}

// Returns false if there is no tunnel or the newest one isn't connected.
bool VpnClient::DropTunnel() {
    std::scoped_lock lock(world_->mutex);
    return world_->newestTunnel && world_->newestTunnel->Drop();
}

// Returns whether there is a tunnel, whatever its state.
bool VpnClient::RaiseEvent(std::uint32_t event) {
    std::scoped_lock lock(world_->mutex);
    if (world_->newestTunnel) world_->newestTunnel->Raise(event);
    return world_->newestTunnel != nullptr;
}

VpnOrders VpnClient::orders() const {
    std::scoped_lock lock(world_->mutex);
    return world_->orders;
}

std::optional<ConnectionInfo> VpnClient::tunnel() const {
    std::scoped_lock lock(world_->mutex);
    if (!world_->newestTunnel) return std::nullopt;
    return world_->newestTunnel->info();
}

}  // namespace host
