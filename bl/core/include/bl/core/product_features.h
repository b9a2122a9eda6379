// The catalogue of the product's features, and what blocks them. The core itself asks for it at the start.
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
    tuva::vector_t<tuva::string8_t> reasons;  // in no particular order
};

// Names are hierarchical: "a.b" is a part of "a". Lists are appended to.
//
// The provider fires the three events below and calls the controllers under its lock, on the thread of
// whoever asks. So nobody asks or blocks while it holds a lock that its own sink needs.
struct IProductFeatureProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x26745B50};
    virtual tuva::result_t HasFeature(std::string_view name, bool& known) = 0;
    virtual tuva::result_t GetFeatureState(std::string_view name, FeatureState& state) = 0;
    virtual tuva::result_t GetFeatureStatus(std::string_view name, FeatureStatus& status) = 0;
    virtual tuva::result_t GetFeatureStates(const tuva::vector_t<tuva::string8_t>& names,
                                            tuva::vector_t<FeatureState>& states) = 0;
    virtual tuva::result_t GetFeatureStatuses(const tuva::vector_t<tuva::string8_t>& names,
                                              tuva::vector_t<FeatureStatus>& statuses) = 0;
    virtual tuva::result_t GetFeatures(tuva::vector_t<tuva::string8_t>& names) = 0;  // ascending
    // 0x8000004C for an unknown feature.
    virtual tuva::result_t HasBlockReason(std::string_view name, std::string_view reason, bool& blocked) = 0;
    // In another product, on this system. 0x8000004C: the table of availability doesn't say.
    virtual tuva::result_t IsFeatureAvailable(std::string_view name, std::string_view product,
                                              bool& available) = 0;
};

// Whoever can't be asked says no; why is traced.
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

using ProductFeature = tuva::string8_t;  // its name
using ProductFeatures = tuva::vector_t<ProductFeature>;

struct IProductFeatureBlockManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x83F6C0C7};
    // These and their parts are blocked for the reason from now on, and no others.
    virtual tuva::result_t SetBlockedFeatures(std::string_view reason, const ProductFeatures& features) = 0;
};

struct IProductFeatureController : tuva::IObject {
    virtual tuva::result_t OnFeatureAllowed(std::string_view name) = 0;
    virtual tuva::result_t OnFeatureBlocked(std::string_view name) = 0;  // again for each further reason
};

// A feature has one controller: the last that was registered. Unknown names are ignored.
struct IProductFeatureControllerRegistry {
    virtual void RegisterController(std::string_view name, IProductFeatureController* controller) = 0;
    virtual void RegisterControllers(std::span<const char* const> names,
                                     IProductFeatureController* controller) = 0;
    virtual void RegisterControllers(const ProductFeatures& names, IProductFeatureController* controller) = 0;

protected:
    ~IProductFeatureControllerRegistry() = default;
};

// --- The provider asks each of these once. A subscriber that fails is the last one to be asked.

// At the product's start, before most logics exist. What is unavailable takes its parts with it.
struct IAskForFeaturesEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x88914384};
    virtual tuva::result_t OnAskForFeatures(ProductFeatures& available, ProductFeatures& unavailable) = 0;
};

// These two at the first question for a state.
struct IRegisterFeatureControllersEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3440E893};
    virtual tuva::result_t OnRegisterFeatureControllers(IProductFeatureControllerRegistry& registry) = 0;
};

struct BlockFeaturesRecord {
    tuva::string8_t reason;
    ProductFeatures features;  // only these, not their parts
};
struct IInitializeBlockFeaturesEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAA36B20C};
    virtual tuva::result_t OnInitializeBlockFeatures(tuva::vector_t<BlockFeaturesRecord>& blocks) = 0;
};

}  // namespace product_platform
