// Named switches and values that the vendor's server sets. In a logic that MayUse<IFeatureFlags>:
//
//   if (IsFeatureFlagEnabled(Find<IFeatureFlags>(), "vesp.bl.Feedback", tracer())) ...
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"
#include "tuva/trace.h"

namespace product_platform {

// Calls are cheap, because the flags are in memory.
struct IFeatureFlags : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCF5935EC};
    virtual tuva::result_t IsFeatureEnabled(std::string_view name) = 0;  // 0: on, 1: off
    // Returns 0x8000004C and leaves `value` unchanged if the flag has no value.
    virtual tuva::result_t GetFeatureValue(std::string_view name, tuva::string8_t& value) = 0;
};

// Fired on a thread of the host when flags may have changed.
struct IFeatureFlagsEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x709A2F26};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7FB561D7};
    virtual tuva::result_t OnFeatureFlagsChanged() = 0;
};
using IFeatureFlagsEventsSubscription = tuva::ISubscriptionTo<IFeatureFlagsEvents>;

// Returns false if `flags` is null or fails, and traces the reason.
bool IsFeatureFlagEnabled(IFeatureFlags* flags, std::string_view name, tuva::ITracer* tracer);

}  // namespace product_platform
