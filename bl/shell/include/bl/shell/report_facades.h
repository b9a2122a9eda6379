// The product's reports, as its user interface reaches them.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace huxwend_common::ui::facade {

// Asks the user before it cleans. 1: he says no, and nothing is cleaned.
struct IReportCleanerFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6F7B98BA};
    virtual tuva::result_t ForwardFirstOperation(std::uint32_t argument) = 0;  // asks nobody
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
