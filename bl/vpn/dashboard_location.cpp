// Stores the user's choice of location, and clears it if a new VPN provider lacks that location.
//
// `generalLock_` only guards the tracking of provider switches. It isn't held while settings change, because
// that calls their subscribers.
#include "bl/vpn/dashboard_location.h"

#include <algorithm>

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_features.h"
#include "bl/vpn/current_provider.h"
#include "bl/vpn/location_id.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/readiness.h"
#include "bl/vpn_features/settings_access.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

class DashboardLocationSettingsManager final
    : public Logic<DashboardLocationSettingsManager, Requires<ILocationsProvider, IProductFeatureProvider>,
                   Publishes<IDashboardLocationSettingsManager>, Follows<ICurrentVpnProviderEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x0A4B3A34};
    static constexpr char kName[] = "DashboardLocationSettingsManager";

    using Logic::Logic;

    result_t SetLocationSettings(const LocationSettings& choice) override {
        return Guarded([&] {
            if (!IsValid(choice)) return eNeedsBlockedFeature;
            return UpdateProductSettings(locator(),
                                         [&](ProductSettings& settings) { settings.location = choice; });
        });
    }

    result_t GetLocationSettings(LocationSettings& choice) override {
        return Guarded([&] {
            CheckAfterProviderSwitch();
            LocationSettings shown = GetSettingsOrThrow(locator()).location;
            if (!IsValid(shown)) shown = {};
            if (shown.proxyLocation && !HasFeature("ProxyLocations")) shown.proxyLocation.reset();
            if (shown.profile && !HasFeature("InfraProfiles")) shown.profile.reset();
            choice = std::move(shown);
        });
    }

    // `now` may be empty between two providers, because accepting a statement first revokes the old one.
    result_t OnCurrentVpnProviderChanged(KnownVpnProvider before, KnownVpnProvider now) override {
        std::scoped_lock lock(generalLock_);
        if (before) lastProvider_ = before;
        if (!now || !lastProvider_ || now == lastProvider_) return tuva::sOk;
        ++switches_;
        return isProviderSwitched_.Set(true);
    }

private:
    tuva::IServiceLocator& locator() const { return *context().locator; }

    bool HasFeature(std::string_view name) {
        return IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), name);
    }

    bool IsValid(const LocationSettings& choice) {
        const bool isAutomatic = choice.location.empty() && choice.proxyLocation.value_or("").empty();
        return isAutomatic || HasFeature("PremiumLocations");
    }

    // If the check isn't possible now, the next call repeats it.
    void CheckAfterProviderSwitch() {
        std::unique_lock lock(generalLock_);
        if (!isProviderSwitched_) return;
        const std::uint32_t switches = switches_;
        lock.unlock();

        Locations locations;
        if (!IsReady() ||
            Failed(TraceFailure(tracer(), Get<ILocationsProvider>().GetLocations(locations),
                                "Get<vesp::ILocationsProvider>()->GetLocations(locations)")) ||
            Failed(DropLocationUnlessAmong(locations)))
            return;

        lock.lock();
        if (switches_ == switches) isProviderSwitched_ = false;
    }

    // Looks up VpnReadinessStateProvider for each call, because that logic requires this one.
    bool IsReady() {
        tuva::InterfacePtr<IVpnReadinessStateProvider> stateProvider;
        VpnReadinessState state{};
        return Succeeded(TraceFailure(tracer(), GetInterfaceNoThrow(locator(), stateProvider),
                                      "tuva::GetInterface(GetServiceLocator(), stateProvider.Ref())")) &&
               Succeeded(stateProvider->GetState(state)) && state == VpnReadinessState::Ready;
    }

    result_t DropLocationUnlessAmong(const Locations& locations) {
        const tuva::string8_t chosen = GetSettingsOrThrow(locator()).location.location;
        const auto isThere = [&](const Location& location) {  // anywhere in the country if no city was chosen
            return location.id == chosen || GetRegionId(location.id) == chosen;
        };
        if (chosen.empty() || std::ranges::any_of(locations, isThere)) return tuva::sOk;
        return UpdateProductSettings(locator(), [&](ProductSettings& settings) {
            // The user may have just chosen another location.
            if (settings.location.location == chosen) settings.location.location.clear();
        });
    }

    // Guarded by `generalLock_`:
    PersistentParam<bool> isProviderSwitched_{*this, "VpnProviderIsSwitched"};
    std::uint32_t switches_ = 0;
    KnownVpnProvider lastProvider_;
};

}  // namespace

extern const LogicRegistryRecord kDashboardLocationSettingsManager =
    LogicRegistryRecord::Of<DashboardLocationSettingsManager>();

}  // namespace bl::vpn
