// The active hotfixes. A new hotfix becomes active after a reboot.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IProductHotfix : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x37741CCA};
    virtual tuva::result_t GetFullHotfixName(tuva::string16_t& names) = 0;  // such as "a.b", sorted
    virtual tuva::result_t GetLastHotfixName(tuva::string16_t& name) = 0;   // the last of these, or empty
    // Returns true if the service's binaries have been replaced since it started.
    virtual bool IsNotUsingLatestBinaries() = 0;
    // The same, for callers that have just failed. If true, the next start reports it in the statistics.
    virtual bool CheckFailedByNotUsingLatestBinaries() = 0;
};

// Fired at the start that activates the hotfix.
struct IHotfixAppliedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7D798BEC};
    virtual tuva::result_t OnHotfixApplied(std::u16string_view name) = 0;
};

}  // namespace product_platform
