// Events when a compatible product is installed or removed, sometimes with an unchanged state.
#pragma once

#include "bl/partner/product_detector.h"

// Fired after the controller has updated its own information.
struct ICompatibleBaseProductControllerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x90265EA9};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xFCB6F629};
    virtual tuva::result_t OnInstallationStateChanged(vx_product::InstallState state) = 0;
};
