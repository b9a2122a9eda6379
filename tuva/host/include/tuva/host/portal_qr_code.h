// QR codes from the portal, which open the user's account on a phone.
#pragma once

#include "tuva/host/portal_client.h"
#include "tuva/vector.h"

struct QrCode {
    std::uint32_t size = 0;                // modules per side
    tuva::vector_t<std::uint8_t> modules;  // row by row; 1: dark
    std::uint32_t validity = 0;
};

// One of these methods is called, on the portal client's thread, unless the host stops first.
struct IQrCodeReceiver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8EB0FF5D};
    virtual tuva::result_t OnQrCode(const QrCode& code) = 0;
    virtual tuva::result_t OnQrCodeFailed(tuva::result_t error) = 0;
};

struct IQrCodeService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x94DF5599};
    // `completed` is true if the receiver was already called. After a failure, it is never called.
    virtual tuva::result_t RequestQrCode(tolk::ITolkClient* client, bool& completed,
                                         IQrCodeReceiver* receiver, std::uint32_t options) = 0;
};
