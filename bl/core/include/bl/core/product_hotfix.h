// The hotfixes that are in force: replaced binaries that the product has started on.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IProductHotfix : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x37741CCA};
    virtual tuva::result_t GetFullHotfixName(tuva::string16_t& names) = 0;  // "a.b", oldest first
    virtual tuva::result_t GetLastHotfixName(tuva::string16_t& name) = 0;   // empty: none
    // Binaries of the service were replaced while it runs.
    virtual bool IsNotUsingLatestBinaries() = 0;
    // The same for who has just failed: the statistics hear of a yes at the next start.
    virtual bool CheckFailedByNotUsingLatestBinaries() = 0;
};

// At the start that brings it into force.
struct IHotfixAppliedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7D798BEC};
    virtual tuva::result_t OnHotfixApplied(std::u16string_view name) = 0;
};

}  // namespace product_platform
