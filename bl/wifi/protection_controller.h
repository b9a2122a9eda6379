#pragma once

#include "tuva/object.h"

namespace bl::wifi {

// Both functions only queue their work, so they may be called with a lock held.
struct IWiFiProtectionController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2ADA9D74};
    virtual tuva::result_t StartProtection() = 0;  // also in networks that are already connected
    virtual tuva::result_t StopProtection() = 0;   // revokes open questions
};

}  // namespace bl::wifi
