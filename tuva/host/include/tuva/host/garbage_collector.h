// Frees the module's objects that only the host still references.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IGarbageCollector : IObject {
    static constexpr InterfaceId kIid{0x4E2020FD};
    virtual result_t Collect() = 0;
};
struct IUnusedServiceCollector : IObject {
    static constexpr InterfaceId kIid{0x039B13C3};
    virtual result_t FreeUnusedServices() = 0;
};

}  // namespace tuva
