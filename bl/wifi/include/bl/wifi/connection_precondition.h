// Optional services of a host that requires something of the user before Wi-Fi protection starts the VPN.
// Both must exist to have any effect.
#pragma once

#include "tuva/object.h"

namespace bl::wifi {

struct IConnectionPrecondition : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11DF0DA5};
    virtual bool IsMet() = 0;
};

struct IConnectionPreconditionPrompt : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4AD9B53C};
    virtual tuva::result_t Reserved1() = 0;
    virtual tuva::result_t Show() = 0;  // called instead of connecting
};

}  // namespace bl::wifi
