// Checks whether the network drivers work.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kRestoreDriversClass{0x0E23B064};

// Empty members aren't checked.
struct DriverEntry {
    tuva::string16_t serviceName;
    tuva::string16_t componentId;
};

struct IRestoreDrivers : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5FF3DC9};
    // Returns the previous list in `drivers`.
    virtual tuva::result_t SetDrivers(tuva::vector_t<DriverEntry>& drivers) = 0;
};

}  // namespace product_platform
