// Lets modules add their services to those of the host.
#pragma once

#include "tuva/service_locator.h"

namespace tuva {

struct IServiceLocatorRegistry : IObject {
    static constexpr InterfaceId kIid{0xD7AFC705};
    virtual result_t RegisterLocator(IServiceLocator* locator) = 0;
    // Returns when no other thread is using the locator.
    virtual result_t UnregisterLocator(IServiceLocator* locator) = 0;
};

}  // namespace tuva
