// The portal's QR codes, which lead a phone to the user's account.
#pragma once

#include "tuva/host/portal_client.h"
#include "tuva/vector.h"

struct QrCode {
    std::uint32_t size = 0;                // modules a side
    tuva::vector_t<std::uint8_t> modules;  // row by row; 1 is dark
    std::uint32_t validity = 0;
};

// One of the two is called, on the portal's thread.
struct IQrCodeReceiver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8EB0FF5D};
    virtual tuva::result_t OnQrCode(const QrCode& code) = 0;
    virtual tuva::result_t OnQrCodeFailed(tuva::result_t error) = 0;
};

struct IQrCodeService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x94DF5599};
    // `completed`: the receiver has been called already. After a failure it never is.
    virtual tuva::result_t RequestQrCode(tolk::ITolkClient* client, bool& completed,
                                         IQrCodeReceiver* receiver, std::uint32_t options) = 0;
};
