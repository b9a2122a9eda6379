// The catalog of the product's features, and what blocks them. The core loads it at the start.
#pragma once

#include <span>

#include "tuva/events.h"
#include "tuva/vector.h"

namespace tuva {
struct IServiceLocator;
}

namespace product_platform {

enum class FeatureState : std::uint32_t { Unknown = 0, Enabled = 1, Blocked = 2 };

struct FeatureStatus {
    FeatureState state = FeatureState::Unknown;
    tuva::vector_t<tuva::string8_t> reasons;  // unordered
};

// Names are hierarchical: "a.b" is a part of "a". Functions that return a list append to it.
//
// The provider calls controllers, and fires the events at the end of this file, under its own lock on the
// caller's thread. So don't call it while holding a lock that your handlers need.
struct IProductFeatureProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x26745B50};
    virtual tuva::result_t HasFeature(std::string_view name, bool& known) = 0;
    virtual tuva::result_t GetFeatureState(std::string_view name, FeatureState& state) = 0;
    virtual tuva::result_t GetFeatureStatus(std::string_view name, FeatureStatus& status) = 0;
    virtual tuva::result_t GetFeatureStates(const tuva::vector_t<tuva::string8_t>& names,
                                            tuva::vector_t<FeatureState>& states) = 0;
    virtual tuva::result_t GetFeatureStatuses(const tuva::vector_t<tuva::string8_t>& names,
                                              tuva::vector_t<FeatureStatus>& statuses) = 0;
    virtual tuva::result_t GetFeatures(tuva::vector_t<tuva::string8_t>& names) = 0;  // sorted
    // Returns 0x8000004C for an unknown feature.
    virtual tuva::result_t HasBlockReason(std::string_view name, std::string_view reason, bool& blocked) = 0;
    // Tells whether another product has the feature on this system. Returns 0x8000004C if the table of
    // availability doesn't list it.
    virtual tuva::result_t IsFeatureAvailable(std::string_view name, std::string_view product,
                                              bool& available) = 0;
};

// Both return false if the state is unavailable.
bool IsProductFeatureEnabled(IProductFeatureProvider* provider, std::string_view name);
bool IsProductFeatureEnabled(tuva::IServiceLocator& locator, std::string_view name);

struct FeatureStatusChange {
    tuva::string8_t name;
    FeatureState state = FeatureState::Unknown;
    tuva::vector_t<tuva::string8_t> reasons;
};
struct IProductFeatureProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4E562163};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x01737F5E};
    virtual tuva::result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>& changes) = 0;
};
using IProductFeatureProviderEventsSubscription = tuva::ISubscriptionTo<IProductFeatureProviderEvents>;

using ProductFeature = tuva::string8_t;
using ProductFeatures = tuva::vector_t<ProductFeature>;

struct IProductFeatureBlockManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x83F6C0C7};
    // From now on, the reason blocks exactly these features and their parts.
    virtual tuva::result_t SetBlockedFeatures(std::string_view reason, const ProductFeatures& features) = 0;
};

struct IProductFeatureController : tuva::IObject {
    virtual tuva::result_t OnFeatureAllowed(std::string_view name) = 0;
    virtual tuva::result_t OnFeatureBlocked(std::string_view name) = 0;  // repeated for each new reason
};

// A feature has one controller: the last one registered. Unknown names are ignored.
struct IProductFeatureControllerRegistry {
    virtual void RegisterController(std::string_view name, IProductFeatureController* controller) = 0;
    virtual void RegisterControllers(std::span<const char* const> names,
                                     IProductFeatureController* controller) = 0;
    virtual void RegisterControllers(const ProductFeatures& names, IProductFeatureController* controller) = 0;

protected:
    ~IProductFeatureControllerRegistry() = default;
};

// --- Questions that the provider asks only once. If a subscriber fails, later ones aren't asked.

// Fired at the start, before most logics exist. The parts of an unavailable feature are unavailable, too.
struct IAskForFeaturesEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x88914384};
    virtual tuva::result_t OnAskForFeatures(ProductFeatures& available, ProductFeatures& unavailable) = 0;
};

// This event and the next are fired when a state is first requested.
struct IRegisterFeatureControllersEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3440E893};
    virtual tuva::result_t OnRegisterFeatureControllers(IProductFeatureControllerRegistry& registry) = 0;
};

struct BlockFeaturesRecord {
    tuva::string8_t reason;
    ProductFeatures features;  // their parts aren't blocked
};
struct IInitializeBlockFeaturesEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAA36B20C};
    virtual tuva::result_t OnInitializeBlockFeatures(tuva::vector_t<BlockFeaturesRecord>& blocks) = 0;
};

}  // namespace product_platform
