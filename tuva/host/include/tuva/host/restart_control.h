// The host's service that ends the product in order to start it anew.
#pragma once

#include "tuva/object.h"

namespace tuva {

// Both only ask for it: they return before the product stops.
struct IRestartControl : IObject {
    static constexpr InterfaceId kIid{0xC62F1029};
    virtual result_t RestartService() = 0;
    virtual result_t RebootOs() = 0;
};

}  // namespace tuva
