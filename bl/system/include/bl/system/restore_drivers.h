// Network drivers that must still work after an upgrade of Windows.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kRestoreDriversClass{0x0E23B064};

// What is empty isn't checked.
struct DriverEntry {
    tuva::string16_t serviceName;
    tuva::string16_t componentId;
};

struct IRestoreDrivers : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5FF3DC9};
    // An exchange: the caller gets the previous list.
    virtual tuva::result_t SetDrivers(tuva::vector_t<DriverEntry>& drivers) = 0;
};

}  // namespace product_platform
