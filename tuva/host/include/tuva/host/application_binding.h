// The host's control of applications, which can bind them to the tunnel or keep them out of it.
#pragma once

#include "tuva/object.h"

namespace app_ctrl {

struct IApplicationBindingProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0B4DF026};
};

// A second interface of the provider, where it can. The module only asks whether it is there.
struct IApplicationBinding : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x05F6A299};
};

}  // namespace app_ctrl
