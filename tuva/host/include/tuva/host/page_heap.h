// The host's checks of the product's own heap.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IPageHeapControl : IObject {
    static constexpr InterfaceId kIid{0x8380EAFF};
    // Until this second since 1970. Two zeros switch it off.
    virtual result_t SetPageHeap(std::uint32_t until, std::uint32_t probability) = 0;
    virtual result_t OnDiagnosticEvent(std::uint32_t event) = 0;
};

}  // namespace tuva
