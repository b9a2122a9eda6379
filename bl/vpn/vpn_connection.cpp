// Decides whether a request connects, reconnects or does nothing, and keeps the product's picture of the
// connection.
//
// Requests run on their callers' threads. What the facade reports goes through the pipeline, which alone
// changes the state and tells the subscribers. The general lock is held while the facade is called, so that
// no report is worked off before the request that caused it is on record; it is never held during a wait.
//
// A request that has to wait for the old tunnel is planned, and no thread waits with it: every report takes
// it as far as it can go. A newer request replaces it, a disconnection drops it.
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
    // What a connection that blocks the traffic can't take over stays as it was made.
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
            // Where the tunnel leads by now, unless that was left to the service.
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
            request = RequestAnew();  // the user may have disconnected or gone elsewhere meanwhile
            return request ? Reconnect(*request) : tuva::sFalse;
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

    // Outside the lock, because others are asked.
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

    // --- Reconnecting, under the general lock

    result_t Reconnect(const ConnectionSettings& settings) {
        if (LeadsBack(settings)) planned_.reset();
        const bool reconnect = !IsStopping() && ShouldReplaceTunnel(settings);
        TUVA_TRACE(tracer(), 700) << "Connection already created. Should" << (reconnect ? "" : " not")
                                  << " reconnect";
        if (!reconnect) return tuva::sFalse;
        Plan(settings);
        return Proceed();
    }

    // From a place that is only planned to the tunnel that there is. A new connection is wanted also there.
    bool LeadsBack(const ConnectionSettings& request) const {
        return planned_ && !planned_->withNewConnection && !planned_->isBlockOrdered && !isEnding_ &&
               ShouldReconnect(request, planned_->request) && !ShouldReconnect(request, info_);
    }

    bool ShouldReplaceTunnel(const ConnectionSettings& request) {
        if (ShouldReconnect(request, info_)) return true;
        if (planned_) return ShouldReconnect(request, planned_->request);
        const ConnectionState state = StateOfFacade();
        if (isEnding_ || IsDisconnected(state)) return true;
        // Blocked traffic is free again when the connection fails. Somebody must have asked for it.
        return IsTrafficLeakPrevention(state) &&
               request.scenario != ConnectionScenario::InitiateVpnConnectionAtStartup;
    }

    void Plan(const ConnectionSettings& request) {
        if (!planned_) planned_.emplace();
        planned_->request = request;
        planned_->withNewConnection |= NeedsNewConnection(request, info_);
    }

    // As far as the tunnel allows by now. A failure means that the request is given up.
    result_t Proceed() {
        if (!planned_ || isEnding_) return tuva::sOk;
        const ConnectionState state = StateOfFacade();
        if (state != info_.state) return tuva::sOk;  // the report is on its way, and leads here again

        const bool mustHold = info_.trafficLeakPrevention && wasUp_ && !planned_->withNewConnection;
        if (IsDisconnected(state) || (mustHold && IsTrafficLeakPrevention(state))) return ConnectAsPlanned();
        if (!mustHold) return DisconnectAsPlanned();
        // Only a tunnel that is up can be exchanged for a block. Until then the request waits.
        return IsConnected(state) ? BlockAsPlanned() : tuva::sOk;
    }

    result_t ConnectAsPlanned() {
        const ConnectionSettings settings = std::exchange(planned_, std::nullopt)->request;
        const result_t result = Guarded([&] { return TUVA_TRY(tracer(), ConnectImpl(settings)); });
        if (Succeeded(result)) return result;
        // The old tunnel is gone, and perhaps all traffic blocked: nobody would know why.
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
        // It may have been ordered before, or the tunnel has just been lost.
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
        isEnding_ = false;  // the tunnel may still be there: the next request finds out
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

    // Under the general lock. 1: there is no connection.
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

    // Under the general lock.
    result_t StartBlocking() {
        TUVA_TRACE(tracer(), 700) << "Try blocking internet traffic";
        if (!tuva::Expect(tracer(), IsConnected(info_.state), "IsConnected(m_connectionInfo)"))
            return tuva::eInvalidState;
        return TraceFailure(tracer(), Facade().BlockInternetTraffic(),
                            "Get<vpn_client_facade::IVpnConnectionController>()->BlockInternetTraffic()");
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
        if (IsConnected(state)) info_.stateWasConnected = wasUp_ = true;
        std::ignore = Guarded([&] { return Proceed(); });
    }

    void EndConnection() {
        disconnected_.Set();
        // Two callers who disconnect cause two reports, and the second may find the next connection under
        // way already. Forgetting that one would leave a tunnel that no request knows of.
        if (const auto now = AskFacade(); now && !IsDisconnected(now->state)) return disconnected_.Reset();
        info_.connectionCreated = wasUp_ = isEnding_ = false;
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
    ConnectionSettings request_;  // the last one that was carried out
    std::optional<PlannedRequest> planned_;
    bool wasUp_ = false;     // Connected, and not Disconnected since
    bool isEnding_ = false;  // the facade was told to disconnect
    Milestone disconnected_;
    Milestone trafficBlocked_;
};

}  // namespace

extern const LogicRegistryRecord kVpnConnection = LogicRegistryRecord::Of<VpnConnection>();

}  // namespace bl::vpn
