// Switches that the vendor's server sets for a machine. Unknown names aren't errors: they are off and have no
// value.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/string.h"

namespace tuva {

// The flags at one moment, unaffected by later changes.
struct IFeatureFlagsSnapshot : IObject {
    virtual result_t IsEnabled(std::string_view name) = 0;                        // 0: on, 1: off
    virtual std::optional<std::string_view> GetValue(std::string_view name) = 0;  // owned by the snapshot
};

struct IHostFeatureFlags : IObject {
    static constexpr InterfaceId kIid{0x9CAA2097};
    virtual result_t IsEnabled(std::string_view name) = 0;  // 0: on, 1: off
    virtual result_t GetSwitch(std::string_view name, bool& value, bool& present) = 0;
    virtual result_t GetStringSwitch(std::string_view name, std::optional<string8_t>& value) = 0;
    virtual result_t GetSnapshot(InterfacePtr<IFeatureFlagsSnapshot>& snapshot) = 0;
};

struct IHostFeatureFlagsEvents : IObject {
    static constexpr InterfaceId kIid{0x4356E376};
    static constexpr InterfaceId kSubscriptionIid{0xB7F7705D};
    virtual result_t FeatureFlagsUpdated() = 0;  // after every change
};

}  // namespace tuva
