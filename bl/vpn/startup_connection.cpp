// Connects once after each startup and wake-up, as soon as the VPN is ready, if the user has enabled that.
// Gives up if the readiness becomes InfraError first.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/balloon_utilities.h"
#include "bl/vpn_features/connection_balloons.h"
#include "bl/vpn_features/settings_access.h"
#include "tuva/host/modern_standby.h"
#include "tuva/host/power.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

constexpr std::uint32_t kDisplayType = 1;

// A startup or wake-up sets `connectPending_` and tries at once; if the VPN is not ready, the flag
// waits for a readiness event to try again. The flag is cleared when the connection is started,
// the failure is announced, or the user no longer wants it. Later readiness changes then do
// nothing until the next wake-up.
class VpnStartupConnectionLogic final
    : public Logic<
          VpnStartupConnectionLogic,
          Requires<IScheduler, IVpnReadinessStateProvider, IVpnConnectionController,
                   IDashboardLocationSettingsManager>,
          Follows<IVpnReadinessStateProviderEvents, tuva::ISystemPowerEvents, tuva::IModernStandbyEvents>,
          CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x3FA730B5};
    static constexpr char kName[] = "VpnStartupConnectionLogic";

    using Logic::Logic;

    result_t OnStartup(bool) override { return ConnectIfWanted(); }

    result_t OnSystemWakedUp() override {
        TUVA_TRACE(tracer(), 700) << "Resume from suspended state";
        return ConnectIfWanted();
    }

    result_t OnStandbyLeft() override {
        TUVA_TRACE(tracer(), 700) << "Resume from modern standby state";
        return ConnectIfWanted();
    }

    // Going to sleep leaves a pending connection pending, so readiness or the next wake-up can
    // still complete it.
    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemShutdown() override { return tuva::sOk; }
    result_t OnStandbyEntered() override { return tuva::sOk; }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        TUVA_TRACE(tracer(), 700) << "Readiness state changed to " << GetName(state);
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // States other than these two leave the flag alone and the wait goes on.
            if (state == VpnReadinessState::Ready) TryToConnect();
            if (state == VpnReadinessState::InfraError) GiveUp();
        });
    }

private:
    result_t ConnectIfWanted() {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Must precede `TryToConnect`, which does nothing unless the flag is set. Two wake-up
            // events that arrive before the VPN is ready merge into one attempt.
            connectPending_ = true;
            TryToConnect();
        });
    }

    // --- Called under `generalLock_`, so that each startup or wake-up has only one outcome

    // The user may disable this connection before the VPN is ready.
    bool IsStillWanted() {
        // Settings are read only while a connection is pending. If they cannot be read, or the
        // option is off, the flag is cleared and not just skipped: switching the option on
        // afterwards has no effect until the next wake-up.
        ProductSettings settings;
        return connectPending_ = connectPending_ && Succeeded(ReadProductSettings(*this, settings)) &&
                                 settings.appLaunchConnection.enabled;
    }

    void TryToConnect() {
        if (!IsStillWanted()) return;
        // The state is asked for even after a `Ready` event, as this method also runs straight
        // after a wake-up. On failure the flag stays set, so a later `Ready` can try again.
        VpnReadinessState state{};
        if (Failed(TraceFailure(tracer(), Get<IVpnReadinessStateProvider>().GetState(state),
                                "Get<vesp::IVpnReadinessStateProvider>()->GetState(state)")))
            return;
        if (state != VpnReadinessState::Ready) {
            TUVA_TRACE(tracer(), 700) << "Vpn autostart is suppressed (wait readiness state)";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Start vpn connection on product startup";
        // Cleared before the task runs, so a second `Ready` event in the meantime does not queue
        // another connection.
        connectPending_ = false;
        // The task calls the location manager and the connection controller without `generalLock_`
        // held.
        PushTask([this] { Connect(); });
    }

    void GiveUp() {
        // No balloon is shown if nothing was pending or the user has turned the option off.
        if (!IsStillWanted()) return;
        TUVA_TRACE(tracer(), 700) << "Notify vpn connection impossible";
        const VpnCannotConnectParams params{.reason = ConnectionStateReason::ServiceError};
        tuva::Check(PushUserActivityBalloon(*context().locator, eNtfVpnCannotConnect,
                                            tuva::any_struct_t(params), kVpnConnectionTag, kDisplayType));
        // Reached only once the balloon has been accepted. After that, `Ready` no longer connects
        // for this startup or wake-up.
        connectPending_ = false;
    }

    // --- Called in a task

    void Connect() {
        LocationSettings location;
        // Without a location no connection is requested. The flag is already cleared, so the next
        // attempt comes with the next wake-up.
        tuva::Check(Get<IDashboardLocationSettingsManager>().GetLocationSettings(location));
        const ConnectionSettings request = ConnectionSettingsBuilder()
                                               .UseLocation(location.location)
                                               .UseProxyLocation(location.proxyLocation)
                                               .UseProfile(location.profile)
                                               .ForbidReconnect()
                                               .InitiateAtStartup()
                                               .Build();
        // A refused request is traced and not repeated, which keeps to one attempt for each
        // startup or wake-up.
        std::ignore =
            TraceFailure(tracer(), Get<IVpnConnectionController>().ConnectAsync(request),
                         "Get<vesp::IVpnConnectionController>()->ConnectAsync(ConnectionSettingsBuilder() "
                         ".UseLocation(location.outLocation) .UseProxyLocation(location.proxyLocation) "
                         ".UseProfile(location.profile) .ForbidReconnect() .InitiateAtStartup())");
    }

    bool connectPending_ = false;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kVpnStartupConnectionLogic =
    LogicRegistryRecord::Of<VpnStartupConnectionLogic>();

}  // namespace bl::vpn
