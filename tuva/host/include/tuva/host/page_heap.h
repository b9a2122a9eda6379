// The host's diagnostic checks of the product's heap.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IPageHeapControl : IObject {
    static constexpr InterfaceId kIid{0x8380EAFF};
    // Enables the checks until this time, in seconds since 1970. Two zeros disable them.
    virtual result_t SetPageHeap(std::uint32_t until, std::uint32_t probability) = 0;
    virtual result_t OnDiagnosticEvent(std::uint32_t event) = 0;
};

}  // namespace tuva
