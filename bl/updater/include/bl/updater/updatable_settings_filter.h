// Whether something that a server has delivered applies to this installation, as it is at the call.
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

    // Both: 0 it applies, 1 it doesn't. A filter whose name this version doesn't know restricts nothing.
    virtual tuva::result_t CheckFilters(const Filters& filters) = 0;
    virtual tuva::result_t CheckMetadata(const patch_metadata::TargetingRules& rules) = 0;
};

}  // namespace product_platform
