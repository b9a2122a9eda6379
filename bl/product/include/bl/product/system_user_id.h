// Short numbers for the users of the machine, where statistics must not name them.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kSystemUserIdUpgraderClass{0x0B121920};

struct ISystemUserIdProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x66EDD394};
    static constexpr std::uint16_t kNoId = 0xFFFF;  // nobody's
    // From 1 up, and a user's for good. 0x80000041 when all are given.
    virtual tuva::result_t GetSystemUserId(std::string_view sid, std::uint16_t& id) = 0;
};

}  // namespace product_platform
