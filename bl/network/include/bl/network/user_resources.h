// What the service sets up for a user's process, which lacks the rights. The calling thread acts for that
// user.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IWebViewProtection : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA0CBAB24};
    // A folder that no other user can open, empty at first. It goes with his user interface. 0x8000004C for a
    // thread that acts for nobody, 0x80000045 when a link stands in the way.
    virtual tuva::result_t GetWebViewFolder(tuva::string16_t& path) = 0;
};

// The URL is reserved while this is held.
struct IUrlReservation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5D958C86};
};

struct IUserUrlReservationManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9002FE64};
    // Lets the user listen on the prefix. Every failure is 0x8000004B.
    virtual tuva::result_t ReserveUrl(std::u16string_view url,
                                      tuva::InterfacePtr<IUrlReservation>& reservation) = 0;
};

}  // namespace product_platform
