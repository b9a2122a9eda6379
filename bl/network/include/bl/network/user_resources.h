// Resources that a user's process has no rights to create. The calling thread impersonates the user.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IWebViewProtection : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA0CBAB24};
    // Returns a folder that only the user, administrators and the system can open. It is empty at first,
    // except for files that can't be deleted, and removed when the user interface disconnects. Returns
    // 0x8000004C if the thread isn't impersonating, and 0x80000045 if a folder above is a link or another
    // user's folder can't be replaced.
    virtual tuva::result_t GetWebViewFolder(tuva::string16_t& path) = 0;
};

// Releasing this object ends the reservation.
struct IUrlReservation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5D958C86};
};

struct IUserUrlReservationManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9002FE64};
    // Allows the user to listen on URLs with this prefix. Every failure is 0x8000004B.
    virtual tuva::result_t ReserveUrl(std::u16string_view url,
                                      tuva::InterfacePtr<IUrlReservation>& reservation) = 0;
};

}  // namespace product_platform
