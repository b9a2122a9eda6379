// Two services of a host that wants something of its user before the Wi-Fi protection turns the VPN on. They
// count only together, and a host may do without them.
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
    virtual tuva::result_t Show() = 0;  // in place of the connection
};

}  // namespace bl::wifi
