// The catalog of the product's features, and the reasons that block each of them.
//
// Both are collected from other logics on first use. `generalLock_` is held meanwhile, so that other threads
// see all or nothing, and while controllers are called, so that they receive changes in order. The called
// logics may use the provider.
#include <map>
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/features/feature_availability.h"
#include "tuva/expect.h"
#include "tuva/host/environment.h"
#include "tuva/windows/environment.h"

namespace bl::features {
namespace {

using namespace product_platform;
using feature_availability::FeatureAvailabilityRecord;
using tuva::result_t;
using tuva::string8_t;
using tuva::vector_t;

using Subscribers = tuva::EventSource<IProductFeatureProviderEventsSubscription>;
using Reasons = std::set<string8_t, std::less<>>;

struct FeatureEntry {
    tuva::InterfacePtr<IProductFeatureController> controller;
    Reasons reasons;

    FeatureState state() const { return reasons.empty() ? FeatureState::Enabled : FeatureState::Blocked; }
    FeatureStatus status() const { return {state(), {reasons.begin(), reasons.end()}}; }
};

string8_t Listed(const Reasons& reasons) {
    string8_t text;
    for (const string8_t& reason : reasons) text.append(reason).append(", ");
    return text;
}

// "a" and "a.b" are within "a"; "ab" is not.
bool IsWithin(std::string_view name, std::string_view whole) {
    return name.starts_with(whole) && (name.size() == whole.size() || name[whole.size()] == '.');
}
bool IsWithinAny(std::string_view name, const ProductFeatures& wholes) {
    return std::ranges::any_of(wholes, [&](std::string_view whole) { return IsWithin(name, whole); });
}

struct Availability {
    ProductFeatures available, unavailable;
};

Availability Split(std::span<const FeatureAvailabilityRecord> table, std::uint32_t productBit) {
    const std::uint32_t versionBit = feature_availability::GetWindowsVersionBit();
    Availability names;
    for (const FeatureAvailabilityRecord& record : table) {
        const bool available = (record.products & productBit) && (record.status & record.kAvailable) &&
                               feature_availability::IsForPlatform(record.platforms, versionBit);
        (available ? names.available : names.unavailable).emplace_back(record.name);
    }
    return names;
}

class ProductFeatureProvider final
    : public Logic<
          ProductFeatureProvider, ManagedByHost, WithPipeline, Uses<tuva::IEnvironment>,
          Serves<IProductFeatureProvider, IProductFeatureBlockManager, IProductFeatureProvider2, Subscribers>,
          CreatedBy<ITracesEnabledEvent>,
          Fires<IAskForFeaturesEvent, IRegisterFeatureControllersEvent, IInitializeBlockFeaturesEvent>>,
      private IProductFeatureControllerRegistry {
public:
    static constexpr tuva::ClassId kClassId{0x102EE6A9};
    static constexpr char kName[] = "ProductFeatureProvider";
    using Logic::Logic;

    // --- The catalog

    result_t HasFeature(std::string_view name, bool& known) override {
        return WithCatalogue([&] { known = features_.contains(name); });
    }

    result_t GetFeatures(vector_t<string8_t>& names) override {
        return WithCatalogue([&] {
            names.reserve(names.size() + features_.size());
            for (const auto& [name, feature] : features_) names.push_back(name);
        });
    }

    result_t SetFeatureAvailability(std::span<const FeatureAvailabilityRecord> table) override {
        std::scoped_lock lock(generalLock_);
        availability_ = table;
        return tuva::sOk;
    }

    result_t IsFeatureAvailable(std::string_view name, std::string_view productType,
                                bool& available) override {
        return Guarded([&] {
            const std::uint32_t product =
                feature_availability::GetProductBit(ProductIdFromProductType(productType));
            if (!TUVA_EXPECT(tracer(), product != feature_availability::product_type::Vesp))
                return tuva::eNotImplemented;
            std::scoped_lock lock(generalLock_);
            const Availability names = Split(availability_, product);
            const bool listed = std::ranges::count(names.available, name) > 0;
            if (!listed && std::ranges::count(names.unavailable, name) == 0) return tuva::eNotFound;
            available = listed;
            return tuva::sOk;
        });
    }

    // --- States

    result_t GetFeatureState(std::string_view name, FeatureState& state) override {
        return WithStates([&] {
            state = StateOf(name);
            if (state == FeatureState::Unknown) return;
            TUVA_TRACE(tracer(), 800) << "Providing state for feature " << name << ", state - "
                                      << static_cast<std::uint32_t>(state);
        });
    }

    result_t GetFeatureStatus(std::string_view name, FeatureStatus& status) override {
        return WithStates([&] {
            status.state = FeatureState::Unknown;
            if (const FeatureEntry* const feature = FindFeature(name)) status = feature->status();
        });
    }

    result_t GetFeatureStates(const vector_t<string8_t>& names, vector_t<FeatureState>& states) override {
        return WithStates([&] {
            for (const string8_t& name : names) states.push_back(StateOf(name));
        });
    }

    result_t GetFeatureStatuses(const vector_t<string8_t>& names,
                                vector_t<FeatureStatus>& statuses) override {
        return WithStates([&] {
            for (const string8_t& name : names) {
                const FeatureEntry* const feature = FindFeature(name);
                statuses.push_back(feature ? feature->status() : FeatureStatus());
            }
        });
    }

    result_t HasBlockReason(std::string_view name, std::string_view reason, bool& blocked) override {
        return WithCatalogue([&] {
            const FeatureEntry* const feature = FindFeature(name);
            if (!feature) return tuva::eNotFound;
            blocked = feature->reasons.contains(reason);
            return tuva::sOk;
        });
    }

    result_t SetBlockedFeatures(std::string_view reason, const ProductFeatures& requested) override {
        return WithCatalogue([&] {
            const string8_t text(reason);
            for (auto& [name, feature] : features_)
                if (!IsWithinAny(name, requested)) RemoveReason(name, feature, text);
            for (const ProductFeature& whole : requested)
                for (auto& [name, feature] : features_)
                    if (IsWithin(name, whole)) AddReason(name, feature, text, whole);
            AnnounceChanges();
        });
    }

    result_t OnTracesEnabled() override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            TUVA_TRACE(tracer(), 700)
                << "OnTracesEnabled: m_areFeatureStatesInitialized = " << areFeatureStatesInitialized_;
            for (const auto& [name, feature] : features_)
                TUVA_TRACE(tracer(), 700)
                    << "Feature [" << name << "] block reasons: " << Listed(feature.reasons);
        });
    }

private:
    // Both load their data at the first call, and don't retry after a failure.
    template <class Action>
    result_t WithCatalogue(Action action) {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (!std::exchange(featuresLoaded_, true)) LoadCatalogue();
            return action();
        });
    }
    template <class Action>
    result_t WithStates(Action action) {
        return WithCatalogue([&] {
            if (!catalogueIsLoading_ && !std::exchange(blockReasonsInitStarted_, true))
                InitializeBlockReasons();
            action();
        });
    }

    FeatureEntry* FindFeature(std::string_view name) {
        const auto found = features_.find(name);
        return found == features_.end() ? nullptr : &found->second;
    }
    FeatureState StateOf(std::string_view name) {
        const FeatureEntry* const feature = FindFeature(name);
        return feature ? feature->state() : FeatureState::Unknown;
    }

    template <class E, class... Parameters, class... Arguments>
    void Collect(result_t (E::*event)(Parameters...), Arguments&... arguments) {
        if (auto* const subscribers = Hub<E>())
            subscribers->FirstAnswer([](result_t answer) { return Failed(answer); }, event, arguments...);
    }

    // --- Initialization

    void LoadCatalogue() {
        TUVA_TRACE(tracer(), 700) << "Ask for features";
        const auto productType = tuva::GetEnvironmentString(Find<tuva::IEnvironment>(), u"%ProductType%");
        Availability names =
            Split(availability_, feature_availability::GetProductBit(ProductIdFromProductType(productType)));
        catalogueIsLoading_ = true;
        Collect(&IAskForFeaturesEvent::OnAskForFeatures, names.available, names.unavailable);
        catalogueIsLoading_ = false;
        std::ranges::sort(names.available);
        for (const string8_t& name : names.available) {
            if (IsWithinAny(name, names.unavailable)) continue;
            TUVA_TRACE(tracer(), 700) << "Added feature: " << name;
            features_.try_emplace(name);
        }
    }

    void InitializeBlockReasons() {
        Collect(&IRegisterFeatureControllersEvent::OnRegisterFeatureControllers,
                static_cast<IProductFeatureControllerRegistry&>(*this));
        vector_t<BlockFeaturesRecord> blocks;
        Collect(&IInitializeBlockFeaturesEvent::OnInitializeBlockFeatures, blocks);
        for (const auto& [reason, names] : blocks) {
            if (IsInUse(reason)) continue;  // blocks that are already set take precedence
            for (const ProductFeature& name : names)
                if (FeatureEntry* const feature = FindFeature(name)) feature->reasons.insert(reason);
        }
        for (const auto& [name, feature] : features_) {
            if (feature.reasons.empty()) continue;
            TUVA_TRACE(tracer(), 700)
                << "Block feature on init: " << name << " by reasons: " << Listed(feature.reasons);
            TellController(&IProductFeatureController::OnFeatureBlocked, name, feature);
        }
        areFeatureStatesInitialized_ = true;
    }

    bool IsInUse(std::string_view reason) const {
        return std::ranges::any_of(features_,
                                   [&](const auto& named) { return named.second.reasons.contains(reason); });
    }

    // --- Controllers

    void RegisterController(std::string_view name, IProductFeatureController* controller) override {
        std::scoped_lock lock(generalLock_);
        if (FeatureEntry* const feature = FindFeature(name))
            feature->controller = tuva::InterfacePtr(controller);
    }
    void RegisterControllers(std::span<const char* const> names,
                             IProductFeatureController* controller) override {
        RegisterForAll(names, controller);
    }
    void RegisterControllers(const ProductFeatures& names, IProductFeatureController* controller) override {
        RegisterForAll(names, controller);
    }
    void RegisterForAll(const auto& names, IProductFeatureController* controller) {
        if (!tuva::Expect(tracer(), controller != nullptr, "controller")) {
            TUVA_TRACE(tracer(), 300) << "Param 'controller' can't be null";
            return;
        }
        for (const std::string_view name : names) RegisterController(name, controller);
    }

    // A controller that throws must not interrupt the change.
    void TellController(result_t (IProductFeatureController::*event)(std::string_view), std::string_view name,
                        const FeatureEntry& feature) {
        if (const auto controller = feature.controller)
            std::ignore = Guarded([&] { return std::invoke(event, *controller, name); });
    }

    // --- Changes

    void RemoveReason(const string8_t& name, FeatureEntry& feature, const string8_t& reason) {
        if (feature.reasons.erase(reason) == 0) return;
        TUVA_TRACE(tracer(), 700) << "Remove block reason " << reason << " from feature " << name;
        NoteChange(name, feature);
        if (!areFeatureStatesInitialized_ || !feature.reasons.empty()) return;
        TUVA_TRACE(tracer(), 700) << "Allow feature: " << name << " because no block reasons exist";
        TellController(&IProductFeatureController::OnFeatureAllowed, name, feature);
    }

    void AddReason(const string8_t& name, FeatureEntry& feature, const string8_t& reason,
                   const string8_t& requested) {
        if (!feature.reasons.insert(reason).second) return;
        const bool primary = name == requested;
        TUVA_TRACE(tracer(), 700) << "Add block reason " << reason << " to "
                                  << (primary ? "primary feature " : "subfeature ") << requested;
        NoteChange(name, feature);
        if (!areFeatureStatesInitialized_) return;
        TUVA_TRACE(tracer(), 700) << "Block feature: " << name << " as "
                                  << (primary ? "primary" : "subfeature");
        TellController(&IProductFeatureController::OnFeatureBlocked, name, feature);
    }

    void NoteChange(const string8_t& name, const FeatureEntry& feature) {
        changes_.push_back({name, feature.state(), feature.status().reasons});
    }

    void AnnounceChanges() {
        if (changes_.empty()) return;
        std::ignore = PushSequentialTask([this, changes = std::exchange(changes_, {})] {
            TUVA_TRACE(tracer(), 700) << "OnFeaturesStatusChanged";
            Subscribers::Fire(&IProductFeatureProviderEvents::OnFeaturesStatusChanged, changes);
        });
    }

    // Guarded by `generalLock_`:
    std::span<const FeatureAvailabilityRecord> availability_;
    std::map<string8_t, FeatureEntry, std::less<>> features_;
    // Not yet announced. Changes by a controller are added here, too, so that they follow the change that
    // caused them.
    vector_t<FeatureStatusChange> changes_;
    bool featuresLoaded_ = false;
    bool catalogueIsLoading_ = false;  // state requests don't collect block reasons meanwhile
    bool blockReasonsInitStarted_ = false;
    bool areFeatureStatesInitialized_ = false;
};

}  // namespace

extern const LogicRegistryRecord kProductFeatureProvider = LogicRegistryRecord::Of<ProductFeatureProvider>();

}  // namespace bl::features
