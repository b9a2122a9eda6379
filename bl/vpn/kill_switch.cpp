// Manages the kill switch's setting, rebuilds the tunnel after changes, and reports when a lost tunnel blocks
// traffic.
//
// Without a network, a lost tunnel can't be rebuilt, only ended. So a changed setting waits for the network
// or the tunnel.
//
// The connection reads the setting under its own lock, so `IsEnabled` takes no lock of this logic.
#include "bl/vpn/kill_switch.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreement_ids.h"
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/network/internet_state.h"
#include "bl/vpn/connection_names.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/settings_access.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using licensing::agreements::IAcceptanceFactChangedEvent;
using network_state_provider::INetworkStateEvents;
using tuva::result_t;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnTrafficLeakPreventionEvents>>;

class VpnTrafficLeakPrevention final
    : public Logic<VpnTrafficLeakPrevention, WithPipeline,
                   Requires<IVpnConnectionController, IVpnConnectionGoal, IProductFeatureProvider,
                            INetworkStateProvider>,
                   Publishes<IVpnTrafficLeakPreventionState, IVpnTrafficLeakPreventionSettings, Subscribers>,
                   Follows<IVpnConnectionEvents, tuva::ISettingsChangedEvent, IProductFeatureProviderEvents,
                           INetworkStateEvents, IAcceptanceFactChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xBF3E2AA4};
    static constexpr char kName[] = "VpnTrafficLeakPrevention";

    using Logic::Logic;

    result_t IsInternetBlocked() override {
        std::scoped_lock lock(generalLock_);
        return blocked_ ? tuva::sOk : tuva::sFalse;
    }

    result_t SetEnabled(bool enabled) override {
        return Guarded([&] {
            if (!HasFeature()) return eNeedsBlockedFeature;
            return UpdateProductSettings(
                *context().locator, [&](ProductSettings& settings) { settings.killSwitchEnabled = enabled; });
        });
    }

    result_t IsEnabled() override {
        return Guarded([&] {
            if (!HasFeature()) return tuva::sFalse;
            ProductSettings settings;
            if (const result_t result = ReadProductSettings(*this, settings); Failed(result)) return result;
            return settings.killSwitchEnabled ? tuva::sOk : tuva::sFalse;
        });
    }

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        TUVA_TRACE(tracer(), 800) << "Connection state changed to " << now;
        if (IsConnected(now.state) && isWaiting_.exchange(false)) std::ignore = ApplyToTunnel();
        const bool blocked =
            now.trafficLeakPrevention && now.stateWasConnected && now.state == ConnectionState::Reconnecting;
        std::scoped_lock lock(generalLock_);
        if (std::exchange(blocked_, blocked) == blocked) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Internet traffic blocked - " << blocked;
        return PushSequentialTask([this, blocked] {
            Subscribers::Fire(&IVpnTrafficLeakPreventionEvents::OnInternetTrafficBlocked, blocked);
        });
    }

    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t,
                               const tuva::any_struct_t& changed) override {
        if (service != ProductSettingsClsid) return tuva::sOk;
        if (!ExpectProductSettings(tracer(), changed)) return tuva::eInvalidArgument;
        return ApplyToTunnel();
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

    // A connection that was made while the feature was blocked must not stay unprotected.
    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>&) override {
        return IsEnabled() == tuva::sOk ? ApplyToTunnel() : tuva::sOk;
    }

    // Turning the kill switch off must free the Internet once the network is back, even without a tunnel.
    result_t OnNetworkStateChanged(NetworkState state) override {
        return state == NetworkState::Connected && isWaiting_ && IsEnabled() == tuva::sFalse ? ApplyToTunnel()
                                                                                             : tuva::sOk;
    }

    // Tunnels aren't rebuilt until the license agreement is accepted.
    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        return fact.accepted && fact.agreementId == agreements::kEula ? ApplyToTunnel() : tuva::sOk;
    }

private:
    bool HasFeature() { return IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), "KillSwitch"); }

    ConnectionInfo Tunnel() {
        ConnectionInfo info;
        tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(info));
        return info;
    }

    // Returns whether a connection with the other setting exists.
    bool IsTunnelOtherThan(bool enabled) {
        ConnectionSettings goal;
        bool isPlanned = false;
        return Tunnel().trafficLeakPrevention != enabled &&
               Get<IVpnConnectionGoal>().GetGoal(goal, isPlanned) == tuva::sOk;
    }

    result_t ApplyToTunnel() {
        return Guarded([&] { PushTask([this] { RecreateTunnel(); }); });
    }

    // When turning the kill switch off, ignore the Internet's state: the block itself may cause it.
    bool MustWait(bool enabled) {
        if (Tunnel().state != ConnectionState::Reconnecting) return false;
        NetworkState network{};
        InternetState internet{};
        tuva::Check(Get<INetworkStateProvider>().GetNetworkState(network));
        tuva::Check(Get<INetworkStateProvider>().GetInternetState(internet));
        return enabled ? internet == InternetState::NotAvailable : network == NetworkState::NotConnected;
    }

    void RecreateTunnel() {
        const bool enabled = GetSettingsOrThrow(*context().locator).killSwitchEnabled;
        // Without the feature, no new tunnel can be protected, but an existing protected one may stay.
        if (!IsTunnelOtherThan(enabled) || (enabled && !HasFeature())) return;
        isWaiting_ = true;  // set before reading the states, so that no change is missed
        if (MustWait(enabled)) return;
        isWaiting_ = false;
        TUVA_TRACE(tracer(), 700) << "User " << (enabled ? "enabled" : "disabled")
                                  << " traffic leak prevention setting - recreate the vpn tunnel";
        const result_t rc = Get<IVpnConnectionGoal>().Rebuild();
        TUVA_TRACE(tracer(), 700) << "Create vpn connection rc = " << rc;
        std::ignore = TUVA_TRY(tracer(), rc);
        if (rc != tuva::sOk && !enabled) EndBlock();
    }

    // Called if the tunnel can't be rebuilt without the kill switch. A tunnel that is up or connecting stays.
    void EndBlock() {
        const ConnectionState state = Tunnel().state;
        const bool isLost = state == ConnectionState::Reconnecting || IsTrafficLeakPrevention(state);
        if (!isLost || !IsTunnelOtherThan(false)) return;
        std::ignore = TUVA_TRY(tracer(), Get<IVpnConnectionController>().Disconnect(
                                             {.actionReason = ConnectionScenario::ClientRequest}));
    }

    std::atomic<bool> isWaiting_ = false;  // a changed setting waits for the network or the tunnel
    bool blocked_ = false;                 // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kVpnTrafficLeakPrevention =
    LogicRegistryRecord::Of<VpnTrafficLeakPrevention>();

}  // namespace bl::vpn
