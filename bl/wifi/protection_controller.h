#pragma once

#include "tuva/object.h"

namespace bl::wifi {

// Both only queue their work, so they may be called under a lock.
struct IWiFiProtectionController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2ADA9D74};
    virtual tuva::result_t StartProtection() = 0;  // also in the networks that are connected already
    virtual tuva::result_t StopProtection() = 0;   // open questions are withdrawn
};

}  // namespace bl::wifi
