// Converts the servers' regions to lists of locations, caches them, and refuses connections to unknown
// locations.
//
// `generalLock_` guards the lists. It's released before calling other components, because the facade and
// subscribers call this logic under locks of their own.
#include "bl/vpn/locations_provider.h"

#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/location_id.h"
#include "bl/vpn/vpn_connection.h"
#include "location_lists.h"
#include "profile_locations_provider.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using tuva::string8_t;
using vpn_client_facade::IRegionsRequester;
using vpn_client_facade::IRegionsRequesterEvents;
using vpn_client_facade::Regions;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<ILocationsProviderEvents>>;
using Names = tuva::vector_t<string8_t>;

constexpr std::uint32_t kUltraReliable = 1;  // location type

// Keeps the first location with each ID.
Locations ConvertRegionsToLocations(const Regions& regions) {
    Locations locations = ListLocations(regions);
    std::ranges::stable_sort(locations, {}, &Location::id);
    locations.erase(std::ranges::unique(locations, {}, &Location::id).begin(), locations.end());
    return locations;
}

Locations SelectUltraReliable(const Regions& regions) {
    Locations locations;
    for (const auto& region : regions)
        for (const auto& location : region.locations)
            if (location.type == kUltraReliable)
                locations.emplace_back(MakeLocation(region, location)).infraFlag = true;
    return locations;
}

result_t GetInfraLocation(const Regions& regions, std::string_view id, InfraLocation& found) {
    if (id.empty()) return tuva::sOk;
    tuva::ITracer* const tracer = tuva::ModuleTracer();
    if (!TUVA_EXPECT(tracer, !regions.empty())) return tuva::eNotInitialized;

    found.region = GetRegionId(id);
    const auto regionInfoIt = std::ranges::find_if(
        regions, [&](const auto& region) { return tuva::text::EqualsIgnoreCase(region.code, found.region); });
    if (!TUVA_EXPECT(tracer, regionInfoIt != std::end(regions))) return tuva::eNotFound;
    const auto& locations = regionInfoIt->locations;
    if (found.region == id || locations.empty()) return tuva::sOk;

    const auto locationIt = std::ranges::find_if(locations, [&](const auto& location) {
        return tuva::text::EqualsIgnoreCase(MakeLocationId(found.region, location.city), id);
    });
    if (!TUVA_EXPECT(tracer, locationIt != std::end(locations))) return tuva::eNotFound;
    found.location = locationIt->id;
    return tuva::sOk;
}

result_t ResultFor(const Locations& locations) {
    return locations.empty() ? tuva::sFalse : tuva::sOk;
}

class LocationsProvider final
    : public Logic<
          LocationsProvider, WithPipeline, Requires<IInfraRequestErrorPublisher, IProductFeatureProvider>,
          Uses<IRegionsRequester>,
          Publishes<ILocationsProvider, ILocationsCacheInvalidator, IInfraLocationsConverter, Subscribers>,
          Listens<IProductFeatureProviderEvents, IRegionsRequesterEvents>,
          CreatedBy<IConnectionDecider, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x1C5FBC26};
    static constexpr char kName[] = "LocationsProvider";

    explicit LocationsProvider(Context context) : Logic(std::move(context)) {
        tuva::Check(Logic::Subscribe<IProductFeatureProviderEvents>());
        tuva::Check(Logic::Subscribe<IRegionsRequesterEvents>());
    }

    // --- Lists

    result_t GetLocations(Locations& locations) override {
        return Guarded([&] {
            locations = Copy(locations_);
            Note(Servers().GetRegions(), "Get<vpn_client_facade::IRegionsRequester>()->GetRegions()");
            return ResultFor(locations);
        });
    }

    result_t GetProfileLocations(const string8_t& profile, Locations& locations) override {
        if (!TUVA_EXPECT(tracer(), !profile.empty())) return tuva::eInvalidArgument;
        return Guarded([&] {
            const bool hasProfiles = IsEnabled(profilesFeature_);
            std::unique_lock lock(generalLock_);
            locations = LocationsOf(profile);
            if (!locations.empty() || !hasProfiles) return tuva::sOk;
            if (profiles_) {
                if (!IsAvailable(profile)) return tuva::sOk;
                lock.unlock();
                AskForProfile(profile);
            } else {
                pendingProfiles_.push_back(profile);
                lock.unlock();
                Note(Servers().GetAvailableProfiles(),
                     "Get<vpn_client_facade::IRegionsRequester>()->GetAvailableProfiles()");
            }
            return tuva::sFalse;
        });
    }

    result_t GetProxyLocations(Locations& locations) override {
        return Guarded([&] {
            if (!IsEnabled(proxyFeature_)) return tuva::sOk;
            locations = Copy(proxyLocations_);
            Note(Servers().GetProxyRegions(),
                 "Get<vpn_client_facade::IRegionsRequester>()->GetProxyRegions()");
            return ResultFor(locations);
        });
    }

    result_t GetUltraReliableLocations(Locations& locations) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (!tuva::Expect(tracer(), !locations_.empty(), "!m_locations.empty()")) return tuva::eNotReady;
            locations = ultraReliableLocations_;
            return ResultFor(locations);
        });
    }

    result_t InvalidateLocations() override {
        TUVA_TRACE(tracer(), 700) << "Invalidate locations";
        std::scoped_lock lock(generalLock_);
        locations_ = proxyLocations_ = ultraReliableLocations_ = {};
        regions_ = proxyRegions_ = {};
        profiles_.reset();
        pendingProfiles_.clear();
        return store_->Clear();
    }

    // --- Connections

    result_t GetInfraLocations(const ConnectionSettings& settings, InfraLocations& infraLocations) override {
        return Guarded([&] {
            infraLocations = {};
            std::scoped_lock lock(generalLock_);
            const result_t result = ResolveOutLocation(settings, infraLocations);
            if (Failed(result) || !settings.proxyLocation) return result;
            return ResolveProxyLocation(*settings.proxyLocation, infraLocations.proxyLocation.emplace());
        });
    }

    bool ShouldSuppressConnection(const ConnectionSettings& settings) override {
        if (InfraLocations unused; Succeeded(GetInfraLocations(settings, unused))) return false;
        TUVA_TRACE(tracer(), 700) << "Suppress vpn connection because location is not supported";
        std::ignore = Guarded([&] {
            return Get<IInfraRequestErrorPublisher>().PublishError(
                {.request = vpn_client_facade::RequestKind::VpnConnection,
                 .error = static_cast<std::uint32_t>(ConnectionStateReason::RegionIsNotSupported),
                 .param = settings.location});
        });
        return true;
    }

    // --- Answers from the servers. Whatever may throw comes before the first change.

    result_t OnRegionsReceived(const Regions& regions) override {
        TUVA_TRACE(tracer(), 700) << "All regions information received from infrastructure";
        if (!TUVA_EXPECT(tracer(), !regions.empty())) return tuva::eInvalidArgument;
        return Guarded([&] {
            Locations locations = ConvertRegionsToLocations(regions);
            std::scoped_lock lock(generalLock_);
            if (locations == locations_) return tuva::sOk;
            tuva::Check(store_->SetRegions(regions));
            locations_ = std::move(locations);
            regions_ = regions;
            ultraReliableLocations_ = SelectUltraReliable(regions);
            TUVA_TRACE(tracer(), 700) << "New locations received: " << JoinIds(locations_);
            TUVA_TRACE(tracer(), 700) << "Ultra reliable locations is " << JoinIds(ultraReliableLocations_);
            return PushSequentialTask([this, all = locations_, ultraReliable = ultraReliableLocations_] {
                Subscribers::Fire(&ILocationsProviderEvents::OnLocationsChanged, all);
                if (!ultraReliable.empty())
                    Subscribers::Fire(&ILocationsProviderEvents::OnUltraReliableLocationsChanged,
                                      ultraReliable);
                AnnounceProfiles();
                AnswerPendingProfiles();
            });
        });
    }

    result_t OnProxyRegionsReceived(const Regions& regions) override {
        TUVA_TRACE(tracer(), 700) << "Proxy regions information received from infrastructure";
        if (!TUVA_EXPECT(tracer(), !regions.empty())) return tuva::eInvalidArgument;
        return Guarded([&] {
            Locations locations = ConvertRegionsToLocations(regions);
            std::scoped_lock lock(generalLock_);
            if (locations == proxyLocations_) return tuva::sOk;
            proxyLocations_ = locations;
            proxyRegions_ = regions;
            TUVA_TRACE(tracer(), 700) << "Proxy locations: " << JoinIds(locations);
            return PushSequentialTask([this, locations = std::move(locations)] {
                Subscribers::Fire(&ILocationsProviderEvents::OnProxyLocationsChanged, locations);
            });
        });
    }

    result_t OnAvailableProfilesReceived(const vpn_client_facade::Profiles& profiles) override {
        return Guarded([&] {
            Names names, wanted;
            for (const auto& profile : profiles) names.push_back(profile.name);
            TUVA_TRACE(tracer(), 700) << "Available profiles [" << JoinNames(names, std::identity())
                                      << "] information received from infrastructure";
            {
                std::scoped_lock lock(generalLock_);
                profiles_ = std::move(names);
                for (string8_t& name : std::exchange(pendingProfiles_, {}))
                    (IsAvailable(name) ? wanted : pendingProfiles_).push_back(std::move(name));
            }
            for (const string8_t& name : wanted) AskForProfile(name);
            return PushSequentialTask([this] { AnswerPendingProfiles(); });
        });
    }

    result_t OnProfileRegionsReceived(const string8_t& profile, const Regions& regions) override {
        TUVA_TRACE(tracer(), 700) << "'" << profile
                                  << "' profile regions information received from infrastructure";
        if (!TUVA_EXPECT(tracer(), !regions.empty())) return tuva::eInvalidArgument;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            const Locations before = LocationsOf(profile);
            tuva::Check(store_->SetProfileRegions(profile, regions));
            Locations now = LocationsOf(profile);
            if (now == before) return tuva::sOk;
            TUVA_TRACE(tracer(), 700) << "Profile '" << profile << "' locations: " << JoinIds(now);
            return PushSequentialTask([this, profile, now = std::move(now)] { Announce(profile, now); });
        });
    }

    // --- Other events

    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>& changes) override {
        for (CachedFeature* feature : {&proxyFeature_, &profilesFeature_}) {
            if (std::ranges::count(changes, feature->name, &FeatureStatusChange::name) == 0) continue;
            TUVA_TRACE(tracer(), 700) << feature->name << " feature state changed";
            std::scoped_lock lock(generalLock_);
            feature->isEnabled.reset();
            ++feature->changes;
        }
        return tuva::sOk;
    }

    result_t OnGoingToStop() override { return Logic::Unsubscribe<IRegionsRequesterEvents>(); }

private:
    struct CachedFeature {
        const std::string_view name;
        std::optional<bool> isEnabled = {};
        std::uint32_t changes = 0;
    };

    IRegionsRequester& Servers() { return Get<IRegionsRequester>(); }

    // Only traces a failed request.
    void Note(result_t result, const char* call,
              std::source_location where = std::source_location::current()) {
        std::ignore = tuva::TraceFailure(tracer(), result, call, where);
    }
    void AskForProfile(const string8_t& profile) {
        Note(Servers().GetProfileRegions(profile),
             "Get<vpn_client_facade::IRegionsRequester>()->GetProfileRegions(profile)");
    }

    Locations Copy(const Locations& member) {
        std::scoped_lock lock(generalLock_);
        return member;
    }

    // Doesn't cache an answer if the feature has changed meanwhile.
    bool IsEnabled(CachedFeature& feature) {
        std::unique_lock lock(generalLock_);
        if (feature.isEnabled) return *feature.isEnabled;
        const std::uint32_t changes = feature.changes;
        lock.unlock();
        const bool isEnabled = IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), feature.name);
        lock.lock();
        if (feature.changes == changes) feature.isEnabled = isEnabled;
        return isEnabled;
    }

    // --- Called under `generalLock_`

    bool IsAvailable(const string8_t& profile) const {
        return profiles_ && std::ranges::find(*profiles_, profile) != profiles_->end();
    }

    Locations LocationsOf(std::string_view profile) {
        Locations locations;
        tuva::Check(store_->GetProfileLocations(profile, locations));
        return locations;
    }

    result_t ResolveOutLocation(const ConnectionSettings& settings, InfraLocations& infraLocations) {
        std::optional<Regions> ofProfile;
        if (settings.profile && IsAvailable(*settings.profile)) {
            infraLocations.profile = *settings.profile;
            const result_t result = TraceFailure(
                tracer(), store_->GetProfileRegions(*settings.profile, ofProfile.emplace()),
                "m_profileLocationsProvider->GetProfileRegions(settings.profile.get(), regions)");
            if (Failed(result)) {
                if (LocationsOf(*settings.profile).empty()) return result;
                // Callers already know the profile's locations from the default regions, so use those.
                ofProfile.reset();
            }
        }
        const Regions& regions = ofProfile ? *ofProfile : regions_;
        if (const result_t result =
                TUVA_TRY(tracer(), GetInfraLocation(regions, settings.location, infraLocations.outLocation));
            Failed(result))
            return result;
        TUVA_TRACE(tracer(), 800) << "Convert product location " << settings.location
                                  << " to infra format: region = " << infraLocations.outLocation.region
                                  << " location = " << infraLocations.outLocation.location;
        return tuva::sOk;
    }

    result_t ResolveProxyLocation(const string8_t& id, InfraLocation& found) {
        if (const result_t result = GetInfraLocation(proxyRegions_, id, found); Failed(result))
            return TraceFailure(tracer(), result,
                                "GetInfraLocation(m_proxyRegions, settings.proxyLocation.get(), "
                                "infraLocations.proxyLocation.get())");
        TUVA_TRACE(tracer(), 700) << "Convert product proxy location " << id
                                  << " to infra format: region = " << found.region
                                  << " location = " << found.location;
        return tuva::sOk;
    }

    // --- On the pipeline

    void Announce(const string8_t& profile, const Locations& locations) {
        Subscribers::Fire(&ILocationsProviderEvents::OnProfileLocationsChanged, profile, locations);
    }

    void AnnounceProfiles() {
        std::vector<std::pair<string8_t, Locations>> profiles;
        {
            std::scoped_lock lock(generalLock_);
            Names names;
            tuva::Check(store_->GetProfiles(names));
            for (const string8_t& name : names) profiles.emplace_back(name, LocationsOf(name));
        }
        for (const auto& [name, locations] : profiles) Announce(name, locations);
    }

    // Reports pending profiles without locations, once that is certain.
    void AnswerPendingProfiles() {
        const bool hasProfiles = IsEnabled(profilesFeature_);
        Names empty;
        {
            std::scoped_lock lock(generalLock_);
            if (locations_.empty() || (hasProfiles && !profiles_)) return;
            empty = std::exchange(pendingProfiles_, {});
            std::erase_if(empty, [&](const string8_t& name) { return !LocationsOf(name).empty(); });
        }
        for (const string8_t& name : empty) Announce(name, {});
    }

    // Guarded by `generalLock_`:
    Locations locations_, ultraReliableLocations_, proxyLocations_;
    Regions regions_, proxyRegions_;  // as of the last change of locations
    std::optional<Names> profiles_;   // available on the servers
    Names pendingProfiles_;           // requested before those were known
    CachedFeature proxyFeature_{"ProxyLocations"}, profilesFeature_{"InfraProfiles"};
    const tuva::InterfacePtr<IProfileLocationsProvider> store_ = CreateProfileLocationsProvider(tracer());
};

}  // namespace

extern const LogicRegistryRecord kLocationsProvider = LogicRegistryRecord::Of<LocationsProvider>();

}  // namespace bl::vpn
