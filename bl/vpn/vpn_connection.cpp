// Decides whether a request connects, reconnects or does nothing, and keeps the product's picture of the
// connection.
//
// Requests run on their callers' threads. What the facade reports goes through the pipeline, which alone
// changes the state and tells the subscribers. The general lock is held while the facade is called, so that
// no report is worked off before the request that caused it is on record; it is never held during a wait.
// A reconnection has such a wait in its middle; whatever is asked for meanwhile replaces it.
#include "bl/vpn/vpn_connection.h"

#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/vpn/connection_names.h"
#include "bl/vpn/facade.h"
#include "bl/vpn/location.h"
#include "bl/vpn/protection_features.h"
#include "milestone.h"
#include "tuva/expect.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

namespace facade = vpn_client_facade;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnConnectionEvents>>;

constexpr std::uint32_t kBlockTrafficTimeoutMs = 30'000;

// A request that waits for the old tunnel to go down.
struct Reconnection {
    ConnectionSettings request;
    bool withNewConnection = false;
};

// `now` is the connection that there is, or the request for one.
bool ShouldReconnect(const ConnectionSettings& request, const auto& now) {
    switch (request.reconnectCondition) {
        case ReconnectCondition::Force:
            return true;
        case ReconnectCondition::LocationDiffer:
            return request.location != now.location || request.proxyLocation != now.proxyLocation;
        default:
            return false;
    }
}

// A connection that only blocks the traffic meanwhile can change its locations, and little else.
bool NeedsNewConnection(const ConnectionSettings& request, const ConnectionInfo& now) {
    return request.reconnectCondition == ReconnectCondition::Force ||
           request.proxyLocation.has_value() != now.proxyLocation.has_value();
}

void RecordRequest(ConnectionInfo& info, const ConnectionSettings& request,
                   const facade::ConnectionSettings& settings) {
    info.protocol = settings.vpnProtocol;
    info.trafficLeakPrevention = settings.trafficLeakPrevention;
    info.splitTunneling = settings.splitTunneling.has_value();
    info.isOptimalLocation = request.location.empty();
    info.isOptimalProxyLocation = request.proxyLocation && request.proxyLocation->empty();
    info.location = request.location;
    info.proxyLocation = request.proxyLocation;
    info.profile = request.profile;
    info.scenario = request.scenario;
    if (!settings.userDnsUrl.empty()) info.userDnsServer = settings.userDnsUrl;
    info.protectionFeatures = FindProtectionFeatures(settings.protectionFeatures);
    info.stateWasConnected = false;
}

class VpnConnection final
    : public Logic<VpnConnection, WithPipeline, Requires<facade::IVpnConnectionController>,
                   Publishes<IVpnConnectionController, Subscribers>, Follows<facade::IVpnConnectionEvents>,
                   CreatedBy<IGoingToStopEvent, ITracesEnabledEvent>, Fires<IConnectionDecider>> {
public:
    static constexpr tuva::ClassId kClassId{0x59C9EE48};
    static constexpr char kName[] = "VpnConnection";

    explicit VpnConnection(Context context) : Logic(std::move(context)) { disconnected_.Set(); }

    // --- Requests

    result_t ConnectAsync(const ConnectionSettings& settings) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Initiate connection: " << settings;
            Announce(&vesp::IVpnConnectionEvents::OnConnectionInitiated, settings);
            if (!IsAllowed(settings)) return tuva::sFalse;

            std::scoped_lock lock(generalLock_);
            if (!info_.connectionCreated) return ConnectImpl(settings);
            const bool reconnect = ShouldReconnect(settings, info_) ||
                                   (planned_ && ShouldReconnect(settings, planned_->request));
            TUVA_TRACE(tracer(), 700)
                << "Connection already created. Should" << (reconnect ? "" : " not") << " reconnect";
            if (!reconnect) return tuva::sFalse;
            PlanReconnection(settings);
            return tuva::sOk;
        });
    }

    result_t Disconnect(const DisconnectSettings& settings) override {
        Lock lock(generalLock_);
        auto replaced = std::exchange(planned_, nullptr);
        const result_t result = DisconnectImpl(settings, lock);
        // A refused request replaces nothing: the reconnection may have blocked the traffic already.
        if (Failed(result) && lock) planned_ = std::move(replaced);
        return result;
    }

    result_t GetConnectionInfo(ConnectionInfo& info) override {
        return Guarded([&] { info = Info(); });
    }

    result_t GetEndOfLifeText(tuva::string8_t& text) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            text = endOfLifeText_;
        });
    }

    // --- Reports of the facade

    result_t OnStateChanged(ConnectionState state, ConnectionStateReason reason,
                            const tuva::string8_t& text) override {
        TUVA_TRACE(tracer(), 700) << "Connection state changed to " << GetName(state)
                                  << " reason: " << GetName(reason);
        return PushSequentialTask([this, state, reason, text] { UpdateState(state, reason, text); });
    }

    result_t OnReconnectionAttempt(const facade::ReconnectionAttempt& attempt) override {
        TUVA_TRACE(tracer(), 700) << "Reconnection attempt (" << attempt.number << ") completed";
        Announce(&vesp::IVpnConnectionEvents::OnReconnectionAttempt, Info(), attempt);
        return tuva::sOk;
    }

    result_t OnConnectionEvent(std::uint32_t event) override {
        TUVA_TRACE(tracer(), 700) << "Connection event is " << event;
        Announce(&vesp::IVpnConnectionEvents::OnConnectionEvent, event);
        return tuva::sOk;
    }

    // --- The product's life

    // The facade gives up its connection now, and will never report what callers wait for.
    result_t OnGoingToStop() override {
        std::scoped_lock lock(generalLock_);
        planned_.reset();
        disconnected_.SetForGood();
        trafficBlocked_.SetForGood();
        return tuva::sOk;
    }

    result_t OnTracesEnabled() override {
        TUVA_TRACE(tracer(), 700) << "VPN connection info = " << Info();
        return tuva::sOk;
    }

private:
    using Lock = std::unique_lock<decltype(generalLock_)>;

    facade::IVpnConnectionController& Facade() { return Get<facade::IVpnConnectionController>(); }

    ConnectionInfo Info() {
        std::scoped_lock lock(generalLock_);
        return info_;
    }

    bool IsOff() const { return !info_.connectionCreated && IsDisconnected(info_.state); }

    // The facade may be some reports ahead of this logic.
    std::optional<facade::ConnectionInfo> AskFacade() {
        facade::ConnectionInfo now;
        if (Failed(TraceFailure(
                tracer(), Facade().GetConnectionInfo(now),
                "Get<vpn_client_facade::IVpnConnectionController>()->GetConnectionInfo(connectionInfo)")))
            return std::nullopt;
        return now;
    }

    template <class Event, class... Arguments>
    void Announce(Event event, const Arguments&... arguments) {
        std::ignore =
            PushSequentialTask([this, event, arguments...] { Subscribers::Fire(event, arguments...); });
    }

    // --- Connecting

    bool IsAllowed(const ConnectionSettings& settings) {
        if (!TUVA_EXPECT(tracer(), agreements::IsEulaAccepted(*context().locator))) return false;
        auto* const deciders = Hub<IConnectionDecider>();
        const bool vetoed =
            deciders &&
            deciders->FirstAnswer(std::identity(), &IConnectionDecider::ShouldSuppressConnection, settings);
        return tuva::Expect(tracer(), !vetoed,
                            "!Decide(&vesp::IConnectionDecider::ShouldSuppressConnection, settings)");
    }

    // The provider depends on logics that depend on this one, so it is no requirement, and isn't kept.
    result_t GetFacadeSettings(const ConnectionSettings& settings,
                               facade::ConnectionSettings& connectionSettings) {
        tuva::InterfacePtr<IVpnConnectionSettingsProvider> settingsProvider;
        const result_t found = tuva::GetInterfaceNoThrow(*context().locator, settingsProvider);
        if (Failed(found))
            return TraceFailure(tracer(), found,
                                "tuva::GetInterface(GetServiceLocator(), settingsProvider.Ref())");
        return TUVA_TRY(tracer(), settingsProvider->GetSettings(settings, connectionSettings));
    }

    // Under the general lock.
    result_t ConnectImpl(const ConnectionSettings& settings) {
        facade::ConnectionSettings connectionSettings;
        if (const result_t result = GetFacadeSettings(settings, connectionSettings); Failed(result))
            return result;

        planned_.reset();
        SecureLastReport();
        RecordRequest(info_, settings, connectionSettings);
        if (const result_t result = Facade().Connect(connectionSettings); Failed(result))
            return TraceFailure(
                tracer(), result,
                "Get<vpn_client_facade::IVpnConnectionController>()->Connect(connectionSettings)");
        disconnected_.Reset();
        info_.connectionCreated = true;
        return tuva::sOk;
    }

    // The facade is about to release a connection that has ended, and with it a report of that end which is
    // still on its way. Whoever waits for it would wait for ever.
    void SecureLastReport() {
        if (IsOff()) return;
        if (const auto last = AskFacade(); last && IsDisconnected(last->state))
            std::ignore = OnStateChanged(last->state, last->stateReason, endOfLifeText_);
    }

    // One that is under way gets the newer request. A second task would find the traffic blocked already, and
    // give up.
    void PlanReconnection(const ConnectionSettings& settings) {
        if (!planned_) {
            const auto reconnection = std::make_shared<Reconnection>();
            PushTask([this, reconnection] { Reconnect(*reconnection); });
            planned_ = reconnection;
        }
        planned_->request = settings;
        planned_->withNewConnection |= NeedsNewConnection(settings, info_);
    }

    void Reconnect(const Reconnection& reconnection) {
        Lock lock(generalLock_);
        while (planned_.get() == &reconnection) {
            const bool hold = !reconnection.withNewConnection;
            const result_t down = TraceFailure(
                tracer(),
                DisconnectImpl(
                    {.actionReason = reconnection.request.scenario, .holdTrafficLeakPrevention = hold}, lock),
                "Disconnect(disconnectSettings)");
            if (!lock) lock.lock();
            if (planned_.get() != &reconnection) return;
            if (hold && reconnection.withNewConnection)
                continue;  // a newer request needs more than the block

            planned_.reset();
            const ConnectionSettings& settings = reconnection.request;
            if (Succeeded(down)) std::ignore = TUVA_TRY(tracer(), ConnectImpl(settings));
        }
    }

    // --- Disconnecting: each gives up the general lock when the facade has taken the request, and waits

    result_t DisconnectImpl(const DisconnectSettings& settings, Lock& lock) {
        return Guarded([&] {
            const bool done =
                settings.holdTrafficLeakPrevention && info_.trafficLeakPrevention
                    ? tuva::Expect(tracer(), BlockInternetTrafficSync(lock), "BlockInternetTrafficSync()")
                    : tuva::Expect(tracer(), DisconnectSync(settings, lock), "DisconnectSync(settings)");
            return done ? tuva::sOk : tuva::eUnspecifiedError;
        });
    }

    bool DisconnectSync(const DisconnectSettings& settings, Lock& lock) {
        TUVA_TRACE(tracer(), 700) << "DisconnectImpl " << settings;
        if (IsOff()) {
            TUVA_TRACE(tracer(), 800) << "No need disconnect";
            return true;
        }
        info_.scenario = settings.actionReason;
        info_.stateReason = settings.extendedReason.value_or(ConnectionStateReason::ClientRequest);
        if (facade::ConnectionInfo unused; Facade().GetConnectionInfo(unused) == tuva::eNotFound) return true;

        TUVA_TRACE(tracer(), 700) << "Disconnecting...";
        const result_t started = Facade().Disconnect(info_.stateReason);
        TUVA_TRACE(tracer(), 700) << "Disconnecting started, rc = " << started;
        if (Succeeded(started)) {
            const Milestone::Watched disconnected = disconnected_.Watch();
            lock.unlock();
            std::ignore = disconnected->Wait();
        }
        TUVA_TRACE(tracer(), 700) << "Disconnecting finished";
        return Succeeded(started);
    }

    bool BlockInternetTrafficSync(Lock& lock) {
        TUVA_TRACE(tracer(), 700) << "Try blocking internet traffic";
        if (!tuva::Expect(tracer(), IsConnected(info_.state), "IsConnected(m_connectionInfo)")) return false;
        if (Failed(
                TraceFailure(tracer(), Facade().BlockInternetTraffic(),
                             "Get<vpn_client_facade::IVpnConnectionController>()->BlockInternetTraffic()")))
            return false;
        const Milestone::Watched blocked = trafficBlocked_.Watch();
        lock.unlock();

        const result_t waited = blocked->Wait(kBlockTrafficTimeoutMs);
        TUVA_TRACE(tracer(), 700) << "Block internet traffic result = " << waited;
        return waited == tuva::sOk;
    }

    // --- Following the facade, on the pipeline

    void UpdateState(ConnectionState state, ConnectionStateReason reason, const tuva::string8_t& text) {
        std::scoped_lock lock(generalLock_);
        const ConnectionState previous = std::exchange(info_.state, state);
        info_.stateReason = reason;
        endOfLifeText_ = text;
        switch (state) {
            case ConnectionState::Connected:
                // The tunnel is up, and subscribers must hear so, whatever its place is called.
                std::ignore = Guarded([&] { RefreshLocation(); });
                break;
            case ConnectionState::Disconnected:
                EndConnection();
                break;
            case ConnectionState::TrafficLeakPrevention:
                trafficBlocked_.Set();
                break;
            default:
                disconnected_.Reset();
                trafficBlocked_.Reset();
        }
        // Every attempt that fails is news, though the state stays the same.
        if (state != previous || IsDisconnected(state)) AnnounceState(previous);
        // Afterwards, so that subscribers can tell the first connection from a restored one.
        if (IsConnected(state)) info_.stateWasConnected = true;
    }

    void EndConnection() {
        disconnected_.Set();
        // Two callers who disconnect cause two reports, and the second may find the next connection under
        // way already. Forgetting that one would leave a tunnel that no request knows of.
        if (const auto now = AskFacade(); now && !IsDisconnected(now->state)) return disconnected_.Reset();
        info_.connectionCreated = false;
    }

    // Only now is it known where "optimal" leads.
    void RefreshLocation() {
        const auto now = AskFacade();
        if (!now) return;
        info_.location = MakeLocationId(now->locationRegion, now->locationCity);
        if (now->proxyLocationRegion)
            info_.proxyLocation =
                MakeLocationId(*now->proxyLocationRegion, now->proxyLocationCity.value_or(""));
    }

    void AnnounceState(ConnectionState previous) {
        std::ignore = PushSequentialTask([this, previous, info = info_] {
            TUVA_TRACE(tracer(), 700) << "Connection state changed from " << GetName(previous) << " to "
                                      << GetName(info.state) << " reason: " << GetName(info.stateReason);
            TUVA_TRACE(tracer(), 700) << "Connection info: " << info;
            Subscribers::Fire(&vesp::IVpnConnectionEvents::OnConnectionStateChanged, previous, info);
        });
    }

    // Under the general lock:
    ConnectionInfo info_;
    tuva::string8_t endOfLifeText_;
    std::shared_ptr<Reconnection> planned_;  // null: its task, if it still runs, does no more
    Milestone disconnected_;
    Milestone trafficBlocked_;
};

}  // namespace

extern const LogicRegistryRecord kVpnConnection = LogicRegistryRecord::Of<VpnConnection>();

}  // namespace bl::vpn
