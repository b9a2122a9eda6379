// Lets the user interface clean and find the product's reports.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace huxwend_common::ui::facade {

// Cleaning needs approval, for which the product may ask the user. Returns 1 without cleaning if it is
// denied.
struct IReportCleanerFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6F7B98BA};
    virtual tuva::result_t ForwardFirstOperation(std::uint32_t argument) = 0;  // doesn't ask
    virtual tuva::result_t Clean(std::uint32_t argument) = 0;
    virtual tuva::result_t CleanSync(std::uint32_t argument) = 0;
    virtual tuva::result_t CleanViews(std::uint32_t argument) = 0;
    virtual tuva::result_t CleanAll() = 0;
};

struct IReportStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1F47417E};
    virtual tuva::result_t GetCurrentDatabasePath(tuva::string16_t& path) = 0;
};

}  // namespace huxwend_common::ui::facade
