// Installs the product's drivers during setup. Optional service.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IDriverInstaller : IObject {
    static constexpr InterfaceId kIid{0xCA7C3510};
    virtual result_t InstallDrivers() = 0;  // waits until the drivers are installed
    virtual result_t NotifySetupEnded() = 0;
};

}  // namespace tuva
