// The host's application control, which can bind applications to the tunnel or keep them out of it.
#pragma once

#include "tuva/object.h"

namespace app_ctrl {

struct IApplicationBindingProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0B4DF026};
};

// Implemented by the provider if the host supports binding. The module only checks whether it exists.
struct IApplicationBinding : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x05F6A299};
};

}  // namespace app_ctrl
