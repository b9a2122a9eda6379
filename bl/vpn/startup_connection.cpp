// Connects at the start and after sleep, if the user wants that: as soon as the VPN is ready, and again after
// a failure that passes.
#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/vpn/connection_retry.h"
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
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::result_t;

constexpr std::uint32_t kDisplayType = 1;

// Here or in the partner's suite.
bool IsBegunByUser(ConnectionScenario scenario) {
    return scenario == ConnectionScenario::ExplicitClientRequest ||
           scenario == ConnectionScenario::StartFromOtherProduct;
}

class VpnStartupConnectionLogic final
    : public Logic<VpnStartupConnectionLogic,
                   Requires<IScheduler, IVpnReadinessStateProvider, IVpnConnectionController,
                            IDashboardLocationSettingsManager>,
                   Uses<tuva::ITimer>,
                   Follows<IVpnReadinessStateProviderEvents, IVpnConnectionEvents, IVpnDeclinedEvent,
                           IAcceptanceFactChangedEvent, tuva::ISystemPowerEvents, tuva::IModernStandbyEvents>,
                   CreatedBy<IStartupEvent, IGoingToStopEvent>> {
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

    // To wake up is another occasion.
    result_t OnSystemSuspending() override { return EndOccasion(); }
    result_t OnSystemShutdown() override { return tuva::sOk; }
    result_t OnStandbyEntered() override { return tuva::sOk; }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        TUVA_TRACE(tracer(), 700) << "Readiness state changed to " << GetName(state);
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (state == VpnReadinessState::Ready) TryToConnect();
            if (state == VpnReadinessState::InfraError) TellOfFailure();
        });
    }

    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        if (fact.agreementId != agreements::kEula || !fact.accepted) return tuva::sOk;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            TryToConnect();
        });
    }

    // --- What becomes of the connection

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        if (IsBegunByUser(now.scenario))
            return now.state == ConnectionState::Connecting ? EndOccasion() : tuva::sOk;
        return Guarded([&] {
            const bool hasEnded = IsDisconnected(now.state) && now.stateWasConnected && IsEnded();
            std::scoped_lock lock(generalLock_);
            if (isOccasion_) retry_.Follow(now);
            if (hasEnded && !connectPending_) isOccasion_ = false;
        });
    }

    result_t OnVpnDeclined() override { return EndOccasion(); }

    result_t OnGoingToStop() override {
        retry_.Close();
        return tuva::sOk;
    }

private:
    result_t ConnectIfWanted() {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            retry_.Cancel();
            isRepeated_ = false;
            isOccasion_ = connectPending_ = true;
            TryToConnect();
        });
    }

    result_t EndOccasion() {
        std::scoped_lock lock(generalLock_);
        retry_.Cancel();
        isOccasion_ = connectPending_ = false;
        return tuva::sOk;
    }

    // By somebody, and no other tunnel takes its place. What fails later was begun for another reason.
    bool IsEnded() {
        ConnectionInfo latest;
        tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(latest));
        return !latest.connectionCreated && latest.stateReason == ConnectionStateReason::ClientRequest;
    }

    void TryAgain() {
        std::scoped_lock lock(generalLock_);
        if (!isOccasion_) return;
        isRepeated_ = connectPending_ = true;
        TryToConnect();
    }

    // --- Under the general lock, so that an occasion ends in one of these ways only

    // Until the VPN is ready, the user may change his mind.
    bool IsStillWanted() {
        if (!connectPending_) return false;
        ProductSettings settings;
        isOccasion_ = Succeeded(ReadProductSettings(*this, settings)) && settings.appLaunchConnection.enabled;
        return connectPending_ = isOccasion_;
    }

    void TryToConnect() {
        if (!IsStillWanted()) return;
        VpnReadinessState state{};
        if (Failed(TraceFailure(tracer(), Get<IVpnReadinessStateProvider>().GetState(state),
                                "Get<vesp::IVpnReadinessStateProvider>()->GetState(state)")))
            return;
        if (state != VpnReadinessState::Ready) {
            TUVA_TRACE(tracer(), 700) << "Vpn autostart is suppressed (wait readiness state)";
            return;
        }
        if (!agreements::IsEulaAccepted(*context().locator)) return;
        TUVA_TRACE(tracer(), 700) << "Start vpn connection on product startup";
        connectPending_ = false;
        PushTask([this] { Connect(); });
    }

    // The user is told once. The servers may still come to their senses.
    void TellOfFailure() {
        if (isRepeated_ || !IsStillWanted()) return;
        TUVA_TRACE(tracer(), 700) << "Notify vpn connection impossible";
        const VpnCannotConnectParams params{.reason = ConnectionStateReason::ServiceError};
        tuva::Check(PushUserActivityBalloon(*context().locator, eNtfVpnCannotConnect,
                                            tuva::any_struct_t(params), kVpnConnectionTag, kDisplayType));
        isRepeated_ = true;
    }

    // --- In a task

    void Connect() {
        std::unique_lock lock(generalLock_);
        if (!isOccasion_) return;  // the user has just declined
        const bool isRepeated = isRepeated_;
        lock.unlock();
        LocationSettings location;
        tuva::Check(Get<IDashboardLocationSettingsManager>().GetLocationSettings(location));
        const ConnectionSettings request = ConnectionSettingsBuilder()
                                               .UseLocation(location.location)
                                               .UseProxyLocation(location.proxyLocation)
                                               .UseProfile(location.profile)
                                               .ForbidReconnect()
                                               .InitiateAtStartup()
                                               .MarkRepeated(isRepeated)
                                               .Build();
        std::ignore =
            TraceFailure(tracer(), Get<IVpnConnectionController>().ConnectAsync(request),
                         "Get<vesp::IVpnConnectionController>()->ConnectAsync(ConnectionSettingsBuilder() "
                         ".UseLocation(location.outLocation) .UseProxyLocation(location.proxyLocation) "
                         ".UseProfile(location.profile) .ForbidReconnect() .InitiateAtStartup())");
    }

    // Under the general lock:
    bool isOccasion_ = false;      // until the VPN is ended, or the user begins it himself
    bool connectPending_ = false;  // until the VPN is ready
    bool isRepeated_ = false;      // after a failure

    ConnectionRetry retry_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { TryAgain(); }};
};

}  // namespace

extern const LogicRegistryRecord kVpnStartupConnectionLogic =
    LogicRegistryRecord::Of<VpnStartupConnectionLogic>();

}  // namespace bl::vpn
