// Events for components that must not disturb a VPN in use.
#pragma once

#include "tuva/events.h"

namespace vesp {

// Fired for every state that the connection announces, on its pipeline.
struct IActionDecidersOnVpnConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5B3A6075};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xD81C12AD};
    virtual tuva::result_t OnVpnDisconnectedChanged(bool disconnected) = 0;
};

}  // namespace vesp
