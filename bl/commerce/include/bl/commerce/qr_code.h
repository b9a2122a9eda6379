// QR codes that open the user's account or the product's page on a phone.
#pragma once

#include "tuva/host/portal_qr_code.h"

namespace product_platform {

struct IQrCodeCallback : tuva::IObject {
    virtual tuva::result_t OnQrCode(const QrCode& code) = 0;
};

struct IQrCodeRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0D025C4A};
    // For a named account, the callback gets the account's code later, on the portal's thread. Otherwise, or
    // if the portal fails, it gets the product's own code. `options` are for the portal.
    virtual tuva::result_t AcquireQrCode(IQrCodeCallback* callback, std::uint32_t options) = 0;
};

}  // namespace product_platform
