// Assigns numbers to the machine's users, for statistics that must not name them.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kSystemUserIdUpgraderClass{0x0B121920};

struct ISystemUserIdProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x66EDD394};
    static constexpr std::uint16_t kNoId = 0xFFFF;  // unknown user
    // Returns the user's permanent number, starting at 1, or 0x80000041 if all are taken.
    virtual tuva::result_t GetSystemUserId(std::string_view sid, std::uint16_t& id) = 0;
};

}  // namespace product_platform
