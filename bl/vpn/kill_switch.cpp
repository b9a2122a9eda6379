// Owns the kill switch's setting, rebuilds the tunnel when it changes, and tells when traffic is blocked.
//
// The connection asks for the setting under its lock. So that answer takes no lock of this logic.
#include "bl/vpn/kill_switch.h"

#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/vpn/connection_names.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/settings_access.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnTrafficLeakPreventionEvents>>;

class VpnTrafficLeakPrevention final
    : public Logic<
          VpnTrafficLeakPrevention, WithPipeline,
          Requires<IVpnConnectionController, IVpnConnectionGoal, IProductFeatureProvider>,
          Publishes<IVpnTrafficLeakPreventionState, IVpnTrafficLeakPreventionSettings, Subscribers>,
          Follows<IVpnConnectionEvents, tuva::ISettingsChangedEvent, IProductFeatureProviderEvents>> {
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
        const ProductSettings* const settings = ExpectProductSettings(tracer(), changed);
        if (!settings) return tuva::eInvalidArgument;
        return Guarded([&] { ApplyToTunnel(settings->killSwitchEnabled); });
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

    // After an upgrade the first connection may be there before the servers have said which provider it has,
    // and with it the feature. It must not stay unprotected.
    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>&) override {
        return Guarded([&] {
            if (IsEnabled() == tuva::sOk) ApplyToTunnel(true);
        });
    }

private:
    bool HasFeature() { return IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), "KillSwitch"); }

    // Without the feature no tunnel can be protected anew, but the one that there is may stay so.
    bool IsWanted(bool enabled) {
        const bool setting = GetSettingsOrThrow(*context().locator).killSwitchEnabled;
        return setting == enabled && (!enabled || HasFeature());
    }

    // One that was just created counts too, though the client hasn't reported it yet.
    bool IsTunnelOtherThan(bool enabled) {
        ConnectionInfo info;
        tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(info));
        ConnectionSettings goal;
        bool isPlanned = false;
        return info.trafficLeakPrevention != enabled &&
               Get<IVpnConnectionGoal>().GetGoal(goal, isPlanned) == tuva::sOk;
    }

    void ApplyToTunnel(bool enabled) {
        if (IsTunnelOtherThan(enabled)) PushTask([this, enabled] { RecreateTunnel(enabled); });
    }

    void RecreateTunnel(bool enabled) {
        // The user may have changed his mind meanwhile, or left the VPN.
        if (!IsWanted(enabled) || !IsTunnelOtherThan(enabled)) return;
        TUVA_TRACE(tracer(), 700) << "User " << (enabled ? "enabled" : "disabled")
                                  << " traffic leak prevention setting - recreate the vpn tunnel";
        const result_t rc = Get<IVpnConnectionGoal>().Rebuild();
        TUVA_TRACE(tracer(), 700) << "Create vpn connection rc = " << rc;
        std::ignore = TUVA_TRY(tracer(), rc);
    }

    bool blocked_ = false;  // under the general lock
};

}  // namespace

extern const LogicRegistryRecord kVpnTrafficLeakPrevention =
    LogicRegistryRecord::Of<VpnTrafficLeakPrevention>();

}  // namespace bl::vpn
