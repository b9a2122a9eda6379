// Decides whether a request connects, reconnects, or does nothing, and tracks the connection.
//
// Requests run on their callers' threads. The facade's reports go through the pipeline, and only the pipeline
// changes the state and notifies subscribers. `generalLock_` is held while calling the facade, so that no
// report is processed before the request that caused it is recorded. It's never held while waiting.
//
// A request that must wait for the old tunnel is planned, without blocking a thread. Each new state advances
// it as far as possible. A newer request replaces it if its ReconnectCondition allows that, and `Disconnect`
// drops it.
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
constexpr std::uint32_t kDisconnectTimeoutMs = 60'000;

struct PlannedRequest {
    ConnectionSettings request;
    bool withNewConnection = false;
    bool isBlockOrdered = false;
};

// `now` is the existing connection or the planned request.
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

// While it blocks traffic, a connection can change its locations, but little else.
bool NeedsNewConnection(const ConnectionSettings& request, const ConnectionInfo& now) {
    return request.reconnectCondition == ReconnectCondition::Force ||
           request.proxyLocation.has_value() != now.proxyLocation.has_value();
}

void RecordRequest(ConnectionInfo& info, const ConnectionSettings& request,
                   const facade::ConnectionSettings& settings) {
    // A connection that blocks traffic keeps the settings that it can't change.
    if (!IsTrafficLeakPrevention(info.state)) {
        info.protocol = settings.vpnProtocol;
        info.trafficLeakPrevention = settings.trafficLeakPrevention;
        info.profile = request.profile;
        info.protectionFeatures = FindProtectionFeatures(settings.protectionFeatures);
    }
    info.splitTunneling = settings.splitTunneling.has_value();
    info.isOptimalLocation = request.location.empty();
    info.isOptimalProxyLocation = request.proxyLocation && request.proxyLocation->empty();
    info.location = request.location;
    info.proxyLocation = request.proxyLocation;
    info.scenario = request.scenario;
    if (!settings.userDnsUrl.empty()) info.userDnsServer = settings.userDnsUrl;
    info.stateWasConnected = false;
}

class VpnConnection final
    : public Logic<VpnConnection, WithPipeline, Requires<facade::IVpnConnectionController>,
                   Publishes<IVpnConnectionController, IVpnConnectionGoal, Subscribers>,
                   Follows<facade::IVpnConnectionEvents>, CreatedBy<IGoingToStopEvent, ITracesEnabledEvent>,
                   Fires<IConnectionDecider>> {
public:
    static constexpr tuva::ClassId kClassId{0x59C9EE48};
    static constexpr char kName[] = "VpnConnection";

    explicit VpnConnection(Context context) : Logic(std::move(context)) { disconnected_.Set(); }

    // --- Requests

    result_t ConnectAsync(const ConnectionSettings& settings) override {
        return Guarded([&] {
            if (!Initiate(settings)) return tuva::sFalse;
            std::scoped_lock lock(generalLock_);
            return IsOff() ? ConnectImpl(settings) : Reconnect(settings);
        });
    }

    result_t Disconnect(const DisconnectSettings& settings) override {
        return Guarded([&] {
            const bool done =
                settings.holdTrafficLeakPrevention && Info().trafficLeakPrevention
                    ? tuva::Expect(tracer(), BlockInternetTrafficSync(), "BlockInternetTrafficSync()")
                    : tuva::Expect(tracer(), DisconnectSync(settings), "DisconnectSync(settings)");
            return done ? tuva::sOk : tuva::eUnspecifiedError;
        });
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

    result_t GetGoal(ConnectionSettings& goal, bool& isPlanned) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            isPlanned = planned_.has_value();
            if (!isPlanned && (IsOff() || isEnding_)) return tuva::sFalse;
            goal = isPlanned ? planned_->request : request_;
            // Use the current location, unless the service was to choose it.
            if (!isPlanned && !info_.isOptimalLocation) goal.location = info_.location;
            if (!isPlanned && !info_.isOptimalProxyLocation) goal.proxyLocation = info_.proxyLocation;
            return tuva::sOk;
        });
    }

    result_t Rebuild() override {
        return Guarded([&] {
            auto request = RequestAnew();
            if (!request || !Initiate(*request)) return tuva::sFalse;
            std::scoped_lock lock(generalLock_);
            request = RequestAnew();  // the user may have disconnected or changed the location
            return request ? Reconnect(*request) : tuva::sFalse;
        });
    }

    // --- Reports from the facade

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

    // --- Product lifecycle

    // The facade releases its connection now, so the reports that callers wait for will never come.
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
    facade::IVpnConnectionController& Facade() { return Get<facade::IVpnConnectionController>(); }

    ConnectionInfo Info() {
        std::scoped_lock lock(generalLock_);
        return info_;
    }

    bool IsOff() const { return !info_.connectionCreated && IsDisconnected(info_.state); }

    // The facade may be several reports ahead of this logic.
    std::optional<facade::ConnectionInfo> AskFacade() {
        facade::ConnectionInfo now;
        if (Failed(TraceFailure(
                tracer(), Facade().GetConnectionInfo(now),
                "Get<vpn_client_facade::IVpnConnectionController>()->GetConnectionInfo(connectionInfo)")))
            return std::nullopt;
        return now;
    }

    ConnectionState StateOfFacade() {
        const auto now = AskFacade();
        return now ? now->state : ConnectionState::Disconnected;
    }

    template <class Event, class... Arguments>
    void Announce(Event event, const Arguments&... arguments) {
        std::ignore =
            PushSequentialTask([this, event, arguments...] { Subscribers::Fire(event, arguments...); });
    }

    std::optional<ConnectionSettings> RequestAnew() {
        ConnectionSettings goal;
        bool isPlanned = false;
        if (GetGoal(goal, isPlanned) != tuva::sOk) return std::nullopt;
        return ConnectionSettings{.location = goal.location,
                                  .proxyLocation = goal.proxyLocation,
                                  .profile = goal.profile,
                                  .reconnectCondition = ReconnectCondition::Force};
    }

    // --- Connecting

    // Calls other components, so the lock must not be held.
    bool Initiate(const ConnectionSettings& settings) {
        TUVA_TRACE(tracer(), 700) << "Initiate connection: " << settings;
        Announce(&vesp::IVpnConnectionEvents::OnConnectionInitiated, settings);
        return IsAllowed(settings);
    }

    bool IsAllowed(const ConnectionSettings& settings) {
        if (!TUVA_EXPECT(tracer(), agreements::IsEulaAccepted(*context().locator))) return false;
        auto* const deciders = Hub<IConnectionDecider>();
        const bool vetoed =
            deciders &&
            deciders->FirstAnswer(std::identity(), &IConnectionDecider::ShouldSuppressConnection, settings);
        return tuva::Expect(tracer(), !vetoed,
                            "!Decide(&vesp::IConnectionDecider::ShouldSuppressConnection, settings)");
    }

    // Looks up the provider for each call, because it depends on logics that require this one.
    result_t GetFacadeSettings(const ConnectionSettings& settings,
                               facade::ConnectionSettings& connectionSettings) {
        tuva::InterfacePtr<IVpnConnectionSettingsProvider> settingsProvider;
        const result_t found = tuva::GetInterfaceNoThrow(*context().locator, settingsProvider);
        if (Failed(found))
            return TraceFailure(tracer(), found,
                                "tuva::GetInterface(GetServiceLocator(), settingsProvider.Ref())");
        return TUVA_TRY(tracer(), settingsProvider->GetSettings(settings, connectionSettings));
    }

    // Requires `generalLock_`.
    result_t ConnectImpl(const ConnectionSettings& settings) {
        facade::ConnectionSettings connectionSettings;
        if (const result_t result = GetFacadeSettings(settings, connectionSettings); Failed(result))
            return result;

        request_ = settings;
        RecordRequest(info_, settings, connectionSettings);
        if (const result_t result = Facade().Connect(connectionSettings); Failed(result))
            return TraceFailure(
                tracer(), result,
                "Get<vpn_client_facade::IVpnConnectionController>()->Connect(connectionSettings)");
        disconnected_.Reset();
        info_.connectionCreated = true;
        return tuva::sOk;
    }

    // --- Reconnecting, under `generalLock_`

    result_t Reconnect(const ConnectionSettings& settings) {
        if (LeadsBack(settings)) planned_.reset();
        const bool reconnect = !IsStopping() && ShouldReplaceTunnel(settings);
        TUVA_TRACE(tracer(), 700) << "Connection already created. Should" << (reconnect ? "" : " not")
                                  << " reconnect";
        if (!reconnect) return tuva::sFalse;
        Plan(settings);
        return Proceed();
    }

    // Returns whether the existing tunnel can stay because the request abandons a planned location.
    bool LeadsBack(const ConnectionSettings& request) const {
        return planned_ && !planned_->withNewConnection && !planned_->isBlockOrdered && !isEnding_ &&
               ShouldReconnect(request, planned_->request) && !ShouldReconnect(request, info_);
    }

    bool ShouldReplaceTunnel(const ConnectionSettings& request) {
        if (ShouldReconnect(request, info_)) return true;
        if (planned_) return ShouldReconnect(request, planned_->request);
        const ConnectionState state = StateOfFacade();
        if (isEnding_ || IsDisconnected(state)) return true;
        // A failed connection would unblock traffic, which the connection at startup must not risk.
        return IsTrafficLeakPrevention(state) &&
               request.scenario != ConnectionScenario::InitiateVpnConnectionAtStartup;
    }

    void Plan(const ConnectionSettings& request) {
        if (!planned_) planned_.emplace();
        planned_->request = request;
        planned_->withNewConnection |= NeedsNewConnection(request, info_);
    }

    // Advances the planned request as far as the tunnel allows now, or drops it on failure.
    result_t Proceed() {
        if (!planned_ || isEnding_) return tuva::sOk;
        const ConnectionState state = StateOfFacade();
        if (state != info_.state) return tuva::sOk;  // the next report will call this function again

        const bool mustHold = info_.trafficLeakPrevention && wasUp_ && !planned_->withNewConnection;
        if (IsDisconnected(state) || (mustHold && IsTrafficLeakPrevention(state))) return ConnectAsPlanned();
        if (!mustHold) return DisconnectAsPlanned();
        // A block can only replace a tunnel that is up. Until then the request waits.
        return IsConnected(state) ? BlockAsPlanned() : tuva::sOk;
    }

    result_t ConnectAsPlanned() {
        const ConnectionSettings settings = std::exchange(planned_, std::nullopt)->request;
        const result_t result = Guarded([&] { return TUVA_TRY(tracer(), ConnectImpl(settings)); });
        if (Succeeded(result)) return result;
        // The old tunnel is gone, and all traffic may be blocked, so subscribers must learn why.
        info_.stateReason = ConnectionStateReason::ServiceError;
        AnnounceState(info_.state);
        return result;
    }

    result_t DisconnectAsPlanned() {
        const result_t started =
            TraceFailure(tracer(), StartDisconnecting({.actionReason = planned_->request.scenario}),
                         "Disconnect(disconnectSettings)");
        if (Failed(started)) planned_.reset();
        return started;
    }

    result_t BlockAsPlanned() {
        const result_t started = TraceFailure(tracer(), StartBlocking(), "Disconnect(disconnectSettings)");
        if (Succeeded(started)) planned_->isBlockOrdered = true;
        // Not a failure if the block was ordered before, or the tunnel has just been lost.
        if (planned_->isBlockOrdered || !IsConnected(StateOfFacade())) return tuva::sOk;
        planned_.reset();
        return started;
    }

    // --- Disconnecting

    bool DisconnectSync(const DisconnectSettings& settings) {
        std::unique_lock lock(generalLock_);
        const result_t started = StartDisconnecting(settings);
        if (Failed(started)) return false;
        planned_.reset();
        if (started == tuva::sFalse) return true;
        const Milestone::Watched disconnected = disconnected_.Watch();
        lock.unlock();

        const bool isOver = disconnected->Wait(kDisconnectTimeoutMs) == tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Disconnecting " << (isOver ? "finished" : "takes too long");
        if (isOver) return true;
        lock.lock();
        isEnding_ = false;  // the tunnel may still exist; the next request finds out
        return false;
    }

    bool BlockInternetTrafficSync() {
        std::unique_lock lock(generalLock_);
        if (Failed(StartBlocking())) return false;
        planned_.reset();
        const Milestone::Watched blocked = trafficBlocked_.Watch();
        lock.unlock();

        const result_t waited = blocked->Wait(kBlockTrafficTimeoutMs);
        TUVA_TRACE(tracer(), 700) << "Block internet traffic result = " << waited;
        return waited == tuva::sOk;
    }

    // Requires `generalLock_`. Returns 1 if there is no connection.
    result_t StartDisconnecting(const DisconnectSettings& settings) {
        TUVA_TRACE(tracer(), 700) << "DisconnectImpl " << settings;
        if (IsOff()) {
            TUVA_TRACE(tracer(), 800) << "No need disconnect";
            return tuva::sFalse;
        }
        info_.scenario = settings.actionReason;
        info_.stateReason = settings.extendedReason.value_or(ConnectionStateReason::ClientRequest);
        if (facade::ConnectionInfo unused; Facade().GetConnectionInfo(unused) == tuva::eNotFound)
            return tuva::sFalse;

        TUVA_TRACE(tracer(), 700) << "Disconnecting...";
        const result_t started = Facade().Disconnect(info_.stateReason);
        TUVA_TRACE(tracer(), 700) << "Disconnecting started, rc = " << started;
        if (Failed(started)) return started;
        isEnding_ = true;
        return tuva::sOk;
    }

    // Requires `generalLock_`.
    result_t StartBlocking() {
        TUVA_TRACE(tracer(), 700) << "Try blocking internet traffic";
        if (!tuva::Expect(tracer(), IsConnected(info_.state), "IsConnected(m_connectionInfo)"))
            return tuva::eInvalidState;
        return TraceFailure(tracer(), Facade().BlockInternetTraffic(),
                            "Get<vpn_client_facade::IVpnConnectionController>()->BlockInternetTraffic()");
    }

    // --- Processing reports

    void UpdateState(ConnectionState state, ConnectionStateReason reason, const tuva::string8_t& text) {
        std::scoped_lock lock(generalLock_);
        const ConnectionState previous = std::exchange(info_.state, state);
        info_.stateReason = reason;
        endOfLifeText_ = text;
        switch (state) {
            case ConnectionState::Connected:
                // Announce the tunnel even if its location has an invalid name.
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
        // Each failed attempt is announced, even if the state stays the same.
        if (state != previous || IsDisconnected(state)) AnnounceState(previous);
        // Set afterwards, so that subscribers can tell the first connection from a restored one.
        if (IsConnected(state)) info_.stateWasConnected = wasUp_ = true;
        std::ignore = Guarded([&] { return Proceed(); });
    }

    void EndConnection() {
        disconnected_.Set();
        // Two callers who disconnect cause two reports. When the second one arrives, the next connection may
        // exist already. Forgetting it would leave a tunnel that no request knows of.
        if (const auto now = AskFacade(); now && !IsDisconnected(now->state)) return disconnected_.Reset();
        info_.connectionCreated = wasUp_ = isEnding_ = false;
    }

    // The service's choice of location is known only now.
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

    // Guarded by `generalLock_`:
    ConnectionInfo info_;
    tuva::string8_t endOfLifeText_;
    ConnectionSettings request_;  // the last one that was sent to the facade
    std::optional<PlannedRequest> planned_;
    bool wasUp_ = false;     // was Connected, and not Disconnected since
    bool isEnding_ = false;  // the facade was told to disconnect
    Milestone disconnected_;
    Milestone trafficBlocked_;
};

}  // namespace

extern const LogicRegistryRecord kVpnConnection = LogicRegistryRecord::Of<VpnConnection>();

}  // namespace bl::vpn
