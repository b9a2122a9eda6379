// Identifies this machine. The ID survives restarts, but can change with the hardware.
#pragma once

#include "tuva/guid.h"
#include "tuva/object.h"

namespace product_platform {

struct IMachineId : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD7CF7555};
    // "{FFFF2A6C-0D5B-9E41-77C3-18B0E4D95F02}"
    virtual tuva::result_t GetMachineId(tuva::string16_t& id) = 0;
};

struct IBinaryMachineId : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE619EE58};
    virtual tuva::result_t GetMachineId(tuva::Guid& id) = 0;  // the same ID; its bytes are in digit order
};

}  // namespace product_platform
