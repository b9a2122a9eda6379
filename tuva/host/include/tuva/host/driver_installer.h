// Installs the product's drivers while a setup runs. Hosts may do without.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IDriverInstaller : IObject {
    static constexpr InterfaceId kIid{0xCA7C3510};
    virtual result_t InstallDrivers() = 0;  // returns at the end
    virtual result_t NotifySetupEnded() = 0;
};

}  // namespace tuva
