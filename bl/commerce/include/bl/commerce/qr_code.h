// The QR code that leads a phone to the product.
#pragma once

#include "tuva/host/portal_qr_code.h"

namespace product_platform {

struct IQrCodeCallback : tuva::IObject {
    virtual tuva::result_t OnQrCode(const QrCode& code) = 0;
};

struct IQrCodeRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0D025C4A};
    // The code of a named account comes later, on the portal's thread. Without one, or when the portal fails,
    // the callback gets the product's own. `options` are for the portal.
    virtual tuva::result_t AcquireQrCode(IQrCodeCallback* callback, std::uint32_t options) = 0;
};

}  // namespace product_platform
