// Switches and values that the maker's server sets, by name. In a logic that MayUse<IFeatureFlags>:
//
//   if (IsFeatureFlagEnabled(Find<IFeatureFlags>(), "vesp.bl.Feedback", tracer())) ...
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"
#include "tuva/trace.h"

namespace product_platform {

// Asking is cheap: it answers from memory.
struct IFeatureFlags : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCF5935EC};
    virtual tuva::result_t IsFeatureEnabled(std::string_view name) = 0;  // 0 on, 1 off
    // 0x8000004C when it has none; `value` stays as it was then.
    virtual tuva::result_t GetFeatureValue(std::string_view name, tuva::string8_t& value) = 0;
};

// Any of them may have changed. On the host's thread.
struct IFeatureFlagsEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x709A2F26};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7FB561D7};
    virtual tuva::result_t OnFeatureFlagsChanged() = 0;
};
using IFeatureFlagsEventsSubscription = tuva::ISubscriptionTo<IFeatureFlagsEvents>;

// Without flags, or when they can't tell, it is off; why is traced.
bool IsFeatureFlagEnabled(IFeatureFlags* flags, std::string_view name, tuva::ITracer* tracer);

}  // namespace product_platform
