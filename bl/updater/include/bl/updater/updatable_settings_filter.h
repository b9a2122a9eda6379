// Checks whether settings and patches from servers apply to this installation in its current state.
#pragma once

#include <utility>

#include "tuva/string.h"
#include "tuva/vector.h"

namespace patch_metadata {
struct TargetingRules;
}

namespace product_platform {

struct IUpdatableSettingsFilter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA7F82E42};
    using Filters = tuva::vector_t<std::pair<tuva::string16_t, tuva::string16_t>>;  // name, argument

    // Both functions return 0 for a match and 1 otherwise, but CheckMetadata fails if it reaches a rule
    // that can't be checked. Filters with unknown names are ignored.
    virtual tuva::result_t CheckFilters(const Filters& filters) = 0;
    virtual tuva::result_t CheckMetadata(const patch_metadata::TargetingRules& rules) = 0;
};

}  // namespace product_platform
