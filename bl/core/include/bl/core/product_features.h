// The catalogue of the product's features, and what blocks them. The core itself asks for it at the start.
#pragma once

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

// Names are hierarchical: "a.b" is a part of "a".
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
    virtual tuva::result_t HasBlockReason(std::string_view name, std::string_view reason, bool& blocked) = 0;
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

}  // namespace product_platform
