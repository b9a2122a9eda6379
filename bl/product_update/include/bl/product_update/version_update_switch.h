// Controls whether the product may update to new versions.
#pragma once

#include "tuva/object.h"

namespace bl::product_update {

struct IVersionUpdateSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xECAE6578};
    virtual tuva::result_t SetVersionUpdateEnabled(bool enabled) = 0;
    virtual bool GetVersionUpdateEnabled() = 0;  // true by default
};

// Temporarily blocks new versions, even if they are enabled. Not stored.
struct IVersionUpdateHold : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E1D7A36};
    virtual void HoldVersionUpdates(bool hold) = 0;
};

}  // namespace bl::product_update
