// Notification that another of the vendor's products has signed in to the customer portal.
#pragma once

#include "tuva/object.h"

struct IOtherProductConnectedNotification : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5EED83E7};
    // Starts a search for an account that this product can use, too.
    virtual tuva::result_t OnTolkConnected() = 0;
};
