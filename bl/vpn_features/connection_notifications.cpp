// Shows balloons about changes of the VPN connection, and revokes outdated ones.
#include "bl/core/logic.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/kill_switch.h"
#include "bl/vpn/scenarios.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/balloon_utilities.h"
#include "bl/vpn_features/connection_balloons.h"
#include "bl/vpn_features/settings_access.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using Reason = ConnectionStateReason;
using Scenario = ConnectionScenario;

constexpr std::uint32_t kUserDnsError = 0;  // code of a connection event

// Returns the reconnection attempt at which to notify the user, if any.
std::optional<std::uint64_t> AttemptToTellOf(Reason reason) {
    switch (reason) {
        case Reason::SystemError:
        case Reason::FireWallError:
        case Reason::VirtualNetworkError:
            return 3;
        case Reason::NetworkError:
        case Reason::ServiceError:
        case Reason::ProxyError:
        case Reason::VpnAuthorizationError:
            return 4;
        default:
            return std::nullopt;
    }
}

// Turns connection, kill switch and request error events into balloons that share one tag. A
// change of state withdraws the outdated balloons first and pushes new ones afterwards, because a
// revocation can't tell old from new.
class VpnConnectionNotifications final
    : public Logic<
          VpnConnectionNotifications, Requires<IVpnConnectionController>,
          Follows<IVpnConnectionEvents, IVpnTrafficLeakPreventionEvents, IInfraRequestErrorPublisherEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x0AB1D661};
    static constexpr char kName[] = "VpnConnectionNotifications";

    using Logic::Logic;

    result_t OnConnectionStateChanged(ConnectionState before, const ConnectionInfo& now) override {
        TUVA_TRACE(tracer(), 700) << "Connection state changed from " << GetName(before) << " to "
                                  << GetName(now.state) << " reason " << GetName(now.stateReason);
        const bool reconnecting = now.state == ConnectionState::Reconnecting;
        return Guarded([&] {
            // Clears the fact before anything is revoked. Until it is set again below, a kill
            // switch event can only record `blocked_`, so it can't push a balloon that Revoke
            // would then remove.
            Note(reconnecting_, false);
            if (IsConnected(now.state)) OnConnected(before, now);
            if (reconnecting || IsDisconnected(now.state)) OnTunnelDown(now);
            // A location change blocks the traffic briefly. ServiceError means that the block stays.
            if (IsTrafficLeakPrevention(now.state) && now.stateReason == Reason::ServiceError)
                PushSuspended();
            // If the kill switch reported first, `blocked_` is already true and this call pushes
            // the suspension balloon. If it reports later, this call only records the fact and
            // OnInternetTrafficBlocked pushes.
            Note(reconnecting_, reconnecting);

            tuva::string8_t endOfLife;
            // Runs on every change of state, after the revocations above, so the end of life
            // balloon survives them. The reason passed here replaces the state's own.
            if (Succeeded(Get<IVpnConnectionController>().GetEndOfLifeText(endOfLife)) && !endOfLife.empty())
                NotifyCannotConnect(eNtfVpnEndOfLife, Reason::EndOfLife, now);
        });
    }

    result_t OnConnectionEvent(std::uint32_t event) override {
        return Guarded([&] {
            if (event == kUserDnsError)
                Push("vpn connection user dns error", eNtfVpnUserDnsError, VpnUserDnsErrorParams(), 0);
        });
    }

    result_t OnReconnectionAttempt(const ConnectionInfo& info,
                                   const vpn_client_facade::ReconnectionAttempt& attempt) override {
        return Guarded([&] {
            // Equality tells the user once per series instead of at each later attempt: for
            // NetworkError, attempts 1 to 3 are silent, 4 pushes and 5 is silent again. A reason
            // without a threshold yields nullopt, which equals no number.
            if (attempt.number == AttemptToTellOf(info.stateReason))
                Push("vpn reconnecting", eNtfVpnReconnecting, VpnReconnectingParams{info.stateReason}, 0);
        });
    }

    result_t OnInternetTrafficBlocked(bool blocked) override {
        return Guarded([&] { Note(blocked_, blocked); });
    }

    result_t OnInfraRequestError(const ErrorInfo& error) override {
        if (error.request != vpn_client_facade::RequestKind::VpnConnection ||
            Reason{error.error} != Reason::RegionIsNotSupported)
            return tuva::sOk;
        return Guarded([&] {
            // The error brings no connection info, so a minimal one is built. Its scenario makes
            // NotifyCannotConnect push at once instead of waiting for user activity, and the
            // error's parameter serves as the location.
            NotifyCannotConnect(eNtfVpnCannotConnect, Reason::RegionIsNotSupported,
                                {.scenario = Scenario::ExplicitClientRequest, .location = error.param});
        });
    }

private:
    void OnConnected(ConnectionState before, const ConnectionInfo& now) {
        // Connections made by the Wi-Fi and web scenarios leave earlier balloons in place. For the
        // others, the revocation must precede the push below, which uses the same tag.
        if (!IsWiFiConnectionScenario(now.scenario) && !IsWebConnectionScenario(now.scenario)) Revoke();
        // A restored connection is announced whatever its scenario, since its loss may have been
        // announced too. A first connection is announced only if the client asked for it, or if it
        // began at startup and the settings allow it.
        const bool restored = before == ConnectionState::Reconnecting && now.stateWasConnected;
        if (restored || now.scenario == Scenario::ClientRequest ||
            (now.scenario == Scenario::InitiateVpnConnectionAtStartup && ShouldNotifyAtStartup()))
            Push("vpn connection established", eNtfVpnConnected, VpnConnectedParams{now.location}, 1);
    }

    void OnTunnelDown(const ConnectionInfo& now) {
        // Must come first: the balloons pushed below carry the revoked tag.
        Revoke();
        const bool requested = now.stateReason == Reason::ClientRequest;
        // The tunnel was never up, so there is no loss to report. Reconnecting stays silent here,
        // and only a final disconnection that the client didn't request counts as a failure to
        // connect.
        if (!now.stateWasConnected) {
            if (IsDisconnected(now.state) && !requested)
                NotifyCannotConnect(eNtfVpnCannotConnect, now.stateReason, now);
        } else if (!requested) {
            // The last parameter is true while reconnection goes on and false once the state is
            // final.
            PushOnActivity("vpn disconnected", eNtfVpnDisconnected,
                           VpnDisconnectedParams{now.location, now.stateReason, !IsDisconnected(now.state)});
        } else if (now.scenario == Scenario::ClientRequest) {
            // Confirms a requested disconnection only if the connection's scenario was a client
            // request too. With other scenarios nothing is pushed.
            Push("vpn disconnected manually", eNtfVpnDisconnectedManually,
                 VpnDisconnectedManuallyParams{now.location}, 1);
        }
    }

    bool ShouldNotifyAtStartup() {
        ProductSettings settings;
        // Settings that can't be read count as a wish for no balloon.
        return Succeeded(ReadProductSettings(*this, settings)) && settings.appLaunchConnection.notify;
    }

    // Assumes that users who requested the connection themselves are at the machine.
    void NotifyCannotConnect(std::uint32_t id, Reason reason, const ConnectionInfo& info) {
        constexpr char kWhat[] = "vpn connection cannot establish";
        const VpnCannotConnectParams params{
            .reason = reason,
            .location = info.isOptimalLocation ? tuva::string8_t() : info.location,
            .splitTunneling = info.splitTunneling};
        if (info.scenario == Scenario::ExplicitClientRequest || info.scenario == Scenario::ClientRequest)
            return Push(kWhat, id, params, 0);
        PushOnActivity(kWhat, id, params);
    }

    // The kill switch reports from its own pipeline, before or after this logic is notified of the same drop.
    // Push the balloon after both events, or the drop's revocation would remove it. Push it under the lock,
    // so that the next revocation can't miss it; the queue only schedules a task.
    void Note(bool& fact, bool value) {
        std::scoped_lock lock(generalLock_);
        // Pushes only when this call changes a fact and leaves both true, so a repeated event
        // doesn't repeat the balloon. Setting a fact to false never pushes.
        if (std::exchange(fact, value) != value && blocked_ && reconnecting_) PushSuspended();
    }
    void PushSuspended() {
        Push("internet traffic suspended", eNtfInternetTrafficSuspended, InternetTrafficSuspendedParams(), 0);
    }

    void Push(const char* what, std::uint32_t id, const auto& params, std::uint32_t displayType) {
        TUVA_TRACE(tracer(), 700) << "Notify " << what;
        // The result is dropped because PushBalloon has already traced a failure, and a lost
        // balloon must not stop the rest of the event's handling.
        std::ignore =
            PushBalloon(*context().locator, id, tuva::any_struct_t(params), kVpnConnectionTag, displayType);
    }
    void PushOnActivity(const char* what, std::uint32_t id, const auto& params) {
        TUVA_TRACE(tracer(), 700) << "Notify " << what;
        std::ignore =
            PushUserActivityBalloon(*context().locator, id, tuva::any_struct_t(params), kVpnConnectionTag, 1);
    }
    // Also withdraws balloons that still wait for user activity.
    void Revoke() { std::ignore = RevokeBalloonsByTag(*context().locator, kVpnConnectionTag); }

    // Guarded by `generalLock_`:
    bool blocked_ = false;
    bool reconnecting_ = false;  // set only after the older balloons are revoked
};

}  // namespace

// A const at namespace scope is local to its source file by default; `extern` makes the record
// visible to others.
extern const LogicRegistryRecord kVpnConnectionNotifications =
    LogicRegistryRecord::Of<VpnConnectionNotifications>();

}  // namespace bl::vpn_features
