// Another product of the maker has signed in to the customer portal.
#pragma once

#include "tuva/object.h"

struct IOtherProductConnectedNotification : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5EED83E7};
    // Its account may serve this product too; the search for it runs later.
    virtual tuva::result_t OnTolkConnected() = 0;
};
