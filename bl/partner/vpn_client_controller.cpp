// Lets the partner suite control the VPN, and allow or forbid the Wi-Fi protection.
#include "bl/vpn/location_id.h"
#include "bl/vpn/readiness.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/wifi/protection_state.h"
#include "published_objects.h"
#include "tuva/bool_text.h"
#include "tuva/event_list.h"
#include "tuva/event_proxy.h"

namespace vesp {
namespace {

using namespace bl::wifi;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::YesOrNo;

// Limits the wait for a connection to two minutes. Disconnect doesn't use it.
constexpr std::uint32_t kSyncConnectTimeoutMs = 120'000;

// --- Proxies for events, because the suite may release these objects at any time

template <class Sink>
struct OnlyStates : Sink {
    using Sink::Sink;
    // The classes below need only state changes, so the other events are answered here once. Being
    // final, these answers can't be overridden further down by mistake.
    result_t OnConnectionInitiated(const ConnectionSettings&) final { return tuva::eNotImplemented; }
    result_t OnConnectionEvent(std::uint32_t) final { return tuva::eNotImplemented; }
    result_t OnReconnectionAttempt(const ConnectionInfo&,
                                   const vpn_client_facade::ReconnectionAttempt&) final {
        return tuva::eNotImplemented;
    }
};

class ConnectionStateProxy final : public OnlyStates<tuva::EventProxy<IVpnConnectionEvents>> {
public:
    using OnlyStates::OnlyStates;
    result_t OnConnectionStateChanged(ConnectionState before, const ConnectionInfo& now) override {
        return Forward(&IVpnConnectionEvents::OnConnectionStateChanged, before, now);
    }
};

class WiFiStateProxy final : public tuva::EventProxy<IWiFiProtectionStateEvents> {
public:
    using EventProxy::EventProxy;
    result_t OnProtectionStateChanged(const WiFiProtectionStateInfo& info) override {
        return Forward(&IWiFiProtectionStateEvents::OnProtectionStateChanged, info);
    }
};

// Declare these members last, so that no event arrives after the others are destroyed.
using ConnectionStates =
    tuva::ProxiedSubscription<tuva::ISubscriptionTo<IVpnConnectionEvents>, ConnectionStateProxy>;
using WiFiStates =
    tuva::ProxiedSubscription<tuva::ISubscriptionTo<IWiFiProtectionStateEvents>, WiFiStateProxy>;

// --- Synchronous requests

class SyncConnection final : public tuva::Implements<OnlyStates<IVpnConnectionEvents>> {
public:
    explicit SyncConnection(Link link)
        : link_(std::move(link)),
          tracer_(tuva::MakeComponentTracer(link_->locator(), "[SyncConnection]")),
          vpn_(tuva::Get<IVpnConnectionController>(link_->locator())) {
        // The event must exist before the subscription, because a state change may arrive
        // immediately and set it.
        tuva::Check(wake_.Create(true));
        tuva::Check(states_.Subscribe(link_->locator(), this));
    }

    // Requests a connection and turns its asynchronous outcome into one result. It waits only if
    // the request was accepted and no connection to another location is under way.
    result_t Connect(const ConnectionSettings& request) {
        TUVA_TRACE(tracer_.get(), 700)
            << "Synchronous connection begins to region: [" << request.location << "]";
        // Must precede the request. A reset after it could erase the signal of a connection that
        // was quickly established.
        Expect(ConnectionState::Connected);
        result_t result = vpn_->ConnectAsync(request);
        const ConnectionInfo now = Info();
        const bool sameLocation = now.location == request.location;
        if (result == tuva::sOk) {
            // If Info shows Connecting to B after a request for A, the caller gets sFalse at once.
            // If it shows Connecting to A, the call waits for the result.
            const bool underWay =
                now.state == ConnectionState::Connecting || now.state == ConnectionState::Reconnecting;
            result = underWay && !sameLocation ? tuva::sFalse : WaitForResult();
        } else if (result != tuva::sFalse || (sameLocation && now.state == ConnectionState::Connected)) {
            // Failures return here, and so does sFalse when the requested location is already
            // connected. Any other sFalse is traced below and returned unchanged.
            return result;
        }
        TUVA_TRACE(tracer_.get(), 700) << "Synchronous connection finished, result = " << result;
        return result;
    }

    // The VPN's own Disconnect waits for the result.
    result_t Disconnect(const DisconnectSettings& settings) {
        TUVA_TRACE(tracer_.get(), 700) << "Synchronous disconnect begins";
        Expect(ConnectionState::Disconnected);
        const result_t result = vpn_->Disconnect(settings);
        TUVA_TRACE(tracer_.get(), 700) << "Synchronous disconnect ends, result = " << result;
        return result;
    }

    // Decides which state changes end the wait. It only sets the event; WaitForResult then reads
    // the state again to find the result.
    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "Current action reason: " << static_cast<std::uint32_t>(now.scenario);
        const bool connects = expected_ == ConnectionState::Connected;
        if (now.state == ConnectionState::Connected && connects) {
            TUVA_TRACE(tracer_.get(), 700) << "Connected event set";
            return wake_.Set();
        }
        // Connecting failed, and the traffic stays blocked.
        if (connects && IsTrafficLeakPrevention(now.state) &&
            now.stateReason == ConnectionStateReason::ServiceError)
            return wake_.Set();
        // Changing from one location to another first closes the old connection. Waking on that
        // Disconnected event would make WaitForResult report an error, although the new connection
        // is still to come.
        const bool makesWayForNext = now.scenario != ConnectionScenario::ExplicitClientRequest &&
                                     now.stateReason == ConnectionStateReason::ClientRequest;
        // States in between, such as Connecting, don't end the wait. A Disconnected state for
        // another reason does, because the attempt is over.
        if (now.state != ConnectionState::Disconnected || (connects && makesWayForNext)) return tuva::sOk;
        TUVA_TRACE(tracer_.get(), 700) << "Disconnected event set";
        return wake_.Set();
    }

private:
    void Expect(ConnectionState state) {
        // Set before the reset, so that a signal already given under the old expectation is
        // cleared.
        expected_ = state;
        tuva::Check(wake_.Reset());
    }

    ConnectionInfo Info() {
        ConnectionInfo info;
        tuva::Check(vpn_->GetConnectionInfo(info));
        return info;
    }

    // Waits for a state change, the link's cut event or the timeout, whichever comes first, and
    // then judges by the current state.
    result_t WaitForResult() {
        const winapi::HANDLE events[] = {wake_.get(), link_->cutEvent()};
        // FALSE means that one of the two handles is enough.
        const winapi::DWORD woken =
            winapi::WaitForMultipleObjects(2, events, winapi::FALSE, kSyncConnectTimeoutMs);
        // Read after the wait, so a connection established just as the time ran out still counts
        // as success. The unsupported region is checked before the timeout, because it tells the
        // caller more. A cut link without a connection ends as eUnspecifiedError.
        const ConnectionInfo now = Info();
        if (now.state == ConnectionState::Connected) return tuva::sOk;
        if (now.stateReason == ConnectionStateReason::RegionIsNotSupported) return eRegionIsNotAvailable;
        return woken == winapi::WAIT_TIMEOUT ? tuva::eOperationTimeout : tuva::eUnspecifiedError;
    }

    const Link link_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<IVpnConnectionController> vpn_;
    // Atomic because Connect blocks its own thread while it waits, so the events that read this
    // must come on another one.
    std::atomic<ConnectionState> expected_ = ConnectionState::Disconnected;
    tuva::windows::Event wake_;
    ConnectionStates states_;
};

// --- The controller

WiFiProtectionStatus ForSuite(const WiFiProtectionStateInfo& info) {
    // Reduces both enumerations to 0 or 1: state 0 is Enable and anything else is 1, while reason
    // 1 is ByOtherProduct and anything else is 0.
    return {.state = info.state == ProtectionState::Enable ? 0u : 1u,
            .reason = info.reason == ProtectionStateReason::ByOtherProduct ? 1u : 0u};
}

// The suite's states are fewer. Those without a counterpart, including the ones that block traffic
// to prevent leaks, are reported as Disconnected.
VpnState::State ForSuite(ConnectionState state) {
    switch (state) {
        case ConnectionState::Connecting:
            return VpnState::State::Connecting;
        case ConnectionState::Reconnecting:
            return VpnState::State::Reconnecting;
        case ConnectionState::Connected:
            return VpnState::State::Connected;
        default:
            return VpnState::State::Disconnected;
    }
}

using VpnSubscribers = tuva::EventSource<IVpnStateSubscription>;
using WiFiSubscribers = tuva::EventSource<IWiFiProtectionSubscription>;

// One object implements the control interfaces and both subscriptions. It listens to the product's
// own events and passes them to the suite's subscribers in the suite's types.
class VpnClientController final
    : public tuva::Implements<IVpnControl, IVpnDisconnect, IWiFiProtectionControl, VpnSubscribers,
                              WiFiSubscribers, OnlyStates<IVpnConnectionEvents>, IWiFiProtectionStateEvents> {
public:
    explicit VpnClientController(Link link)
        : link_(std::move(link)),
          vpn_(tuva::Get<IVpnConnectionController>(link_->locator())),
          wifi_(tuva::Get<IWiFiProtectionState>(link_->locator())) {
        // Subscribing comes last, because a handler may run at once and needs the link and the VPN
        // controller.
        tuva::Check(connectionStates_.Subscribe(link_->locator(), this));
        tuva::Check(wifiStates_.Subscribe(link_->locator(), this));
    }

    // --- The VPN

    result_t GetVpnReadiness(bool* ready) override {
        if (!TUVA_EXPECT(tracer(), ready != nullptr)) return tuva::eInvalidArgument;
        return link_->Serve([&] {
            VpnReadinessState state{};
            const result_t result = TUVA_TRY(tracer(), Readiness()->GetState(state));
            // Written only on success, so after a failure the caller's value is unchanged.
            if (Succeeded(result)) *ready = state == VpnReadinessState::Ready;
            return result;
        });
    }

    result_t RefreshVpnReadiness() override {
        return link_->Serve([&] {
            TUVA_TRACE(tracer(), 700) << "Refresh vpn readiness state";
            return Readiness()->Refresh();
        });
    }

    // Checks the region before either way of connecting. The synchronous way can block the caller
    // until the connection's time limit; the other returns as soon as the request is made.
    result_t ConnectVpn(std::string_view region, bool force, bool syncConnect,
                        std::uint32_t scenario) override {
        return link_->Serve([&] {
            TUVA_TRACE(tracer(), 700)
                << "VpnClientController::ConnectVpn, region = " << region << ", force = " << YesOrNo(force)
                << ", syncConnect = " << YesOrNo(syncConnect) << ", scenario = " << scenario;
            if (!IsAvailable(region)) {
                TUVA_TRACE(tracer(), 500) << "VpnClientController: region is not available";
                return eRegionIsNotAvailable;
            }
            const ConnectionSettings request{
                .location = tuva::string8_t(region),
                .scenario = ConnectionScenario{scenario},
                .reconnectCondition = force ? ReconnectCondition::LocationDiffer : ReconnectCondition::None};
            // The temporary SyncConnection lives until the end of this statement, so its
            // subscription lasts through the whole wait.
            const result_t result = syncConnect ? tuva::Make<SyncConnection>(link_)->Connect(request)
                                                : vpn_->ConnectAsync(request);
            TUVA_TRACE(tracer(), 700) << "VpnClientController::ConnectVpn connection result = " << result;
            return result;
        });
    }

    result_t Disconnect(bool syncConnect) override {
        return link_->Serve([&] {
            TUVA_TRACE(tracer(), 700)
                << "VpnClientController::Disconnect, syncConnect = " << YesOrNo(syncConnect);
            // Refused openly, so the caller doesn't take the connection for closed.
            if (!syncConnect) {
                TUVA_TRACE(tracer(), 300) << "Async Disconnect not implemented yet";
                return tuva::eNotImplemented;
            }
            return tuva::Make<SyncConnection>(link_)->Disconnect(
                {.actionReason = ConnectionScenario::ClientRequest});
        });
    }

    result_t GetVpnState(VpnState& state) override {
        // Cleared outside Serve, so the caller gets an empty state and no old values if the query
        // fails.
        state = {};
        return link_->Serve([&] {
            TUVA_TRACE(tracer(), 700) << "VpnClientController::GetVpnState";
            ConnectionInfo info;
            const result_t result = TUVA_TRY(tracer(), vpn_->GetConnectionInfo(info));
            if (Failed(result)) return result;
            // The suite works with regions, so the location is reduced to its region id.
            state = {tuva::string8_t(product_platform::GetRegionId(info.location)), ForSuite(info.state)};
            return tuva::sOk;
        });
    }

    result_t GetVpnChangeStateSubscriptionInterface(IVpnStateSubscription** subscription) override {
        TUVA_TRACE(tracer(), 700) << "VpnClientController::GetVpnChangeStateSubscriptionInterface";
        return HandOut(subscription, "subscriptionIface");
    }

    // --- Wi-Fi protection

    result_t SetAllowableStateByOtherProduct(const std::uint32_t* state) override {
        if (!TUVA_EXPECT(tracer(), state != nullptr)) return tuva::eInvalidArgument;
        return link_->Serve([&] {
            // Uses the same numbers as the reported state: 0 is Enable, and any other value, such
            // as 1 or 2, is Disable.
            const ProtectionState allowed = *state == 0 ? ProtectionState::Enable : ProtectionState::Disable;
            return TUVA_TRY(tracer(), wifi_->SetAllowableStateByOtherProduct(allowed));
        });
    }

    result_t GetProtectionState(WiFiProtectionStatus& status) override {
        return link_->Serve([&] {
            WiFiProtectionStateInfo info;
            const result_t result = TUVA_TRY(tracer(), wifi_->GetProtectionState(info));
            // Unlike GetVpnState, this leaves the caller's value alone on failure.
            if (Succeeded(result)) status = ForSuite(info);
            return result;
        });
    }

    result_t GetWiFiProtectionStateSubscription(IWiFiProtectionSubscription** subscription) override {
        return HandOut(subscription, "!!subscriptionIface");
    }

    // --- Events. Fired last, because a subscriber may release this object.

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        // Once the link is closed, events are dropped and still answered with sOk. Connecting and
        // Reconnecting don't reach subscribers either, who hear only of the two final states.
        if (!link_->IsOpen()) return tuva::sOk;
        if (now.state == ConnectionState::Connected) {
            VpnState state;
            // If this fails, the state stays empty, but subscribers are still told of the
            // connection.
            std::ignore = TUVA_TRY(tracer(), GetVpnState(state));
            VpnSubscribers::Fire(&IVpnStateEvents::OnVpnConnected, state);
        } else if (now.state == ConnectionState::Disconnected) {
            VpnSubscribers::Fire(&IVpnStateEvents::OnVpnDisconnected);
        }
        return tuva::sOk;
    }

    result_t OnProtectionStateChanged(const WiFiProtectionStateInfo& info) override {
        if (link_->IsOpen())
            WiFiSubscribers::Fire(&IWiFiProtectionEvents::OnProtectionStateChanged, ForSuite(info));
        return tuva::sOk;
    }

private:
    tuva::ITracer* tracer() const { return link_->tracer(); }

    // Looked up for each call and not kept, so the controller can be created even if this provider
    // is missing.
    InterfacePtr<IVpnReadinessStateProvider> Readiness() const {
        return tuva::Get<IVpnReadinessStateProvider>(link_->locator());
    }

    bool IsAvailable(std::string_view region) {
        // An empty region means that the caller named none, so there is nothing to look up.
        if (region.empty()) return true;
        tuva::vector_t<tuva::string8_t> regions;
        // A list that can't be read counts as not containing the region, so the connection is
        // refused.
        return Succeeded(TUVA_TRY(tracer(), MakeVpnClientCapability(link_)->GetAvailableRegions(regions))) &&
               std::find(regions.begin(), regions.end(), region) != regions.end();
    }

    template <class Subscription>
    result_t HandOut(Subscription** out, const char* name) {
        if (!tuva::Expect(tracer(), out != nullptr, name)) return tuva::eInvalidArgument;
        *out = nullptr;
        // The subscription is this same object under another interface. The caller receives its
        // own reference, which keeps the controller alive until it is released.
        return link_->Serve([&] { *out = InterfacePtr<Subscription>(this).Detach(); });
    }

    const Link link_;
    const InterfacePtr<IVpnConnectionController> vpn_;
    const InterfacePtr<IWiFiProtectionState> wifi_;
    ConnectionStates connectionStates_;
    WiFiStates wifiStates_;
};

}  // namespace

InterfacePtr<IVpnControl> MakeVpnClientController(Link link) {
    return tuva::Make<VpnClientController>(std::move(link));
}

}  // namespace vesp
