// Whether the product may update itself to new versions.
#pragma once

#include "tuva/object.h"

namespace bl::product_update {

struct IVersionUpdateSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xECAE6578};
    virtual tuva::result_t SetVersionUpdateEnabled(bool enabled) = 0;
    virtual bool GetVersionUpdateEnabled() = 0;  // until somebody changes it, it may
};

// Keeps new versions away for a while, whatever the user has switched. Not stored.
struct IVersionUpdateHold : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E1D7A36};
    virtual void HoldVersionUpdates(bool hold) = 0;
};

}  // namespace bl::product_update
