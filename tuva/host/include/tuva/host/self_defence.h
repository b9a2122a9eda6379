// The host's protection of the product's processes and files. Optional service.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct ISelfDefenceControl : IObject {
    static constexpr InterfaceId kIid{0x72E05CCB};
    virtual result_t RegisterInvisibleProcess(std::uint32_t processId) = 0;
    // Fails for unknown processes. This host only records the process.
    virtual result_t RegisterProtectedProcess(std::uint32_t processId) = 0;
    virtual result_t IsActive() = 0;                                 // fails if inactive
    virtual result_t IsFileProtected(std::u16string_view path) = 0;  // 0: yes, 1: no
    // Applies `selfProtection` from the settings of the profile "Product".
    virtual result_t FollowSettings(const bool& reserved, bool& changed) = 0;
};

}  // namespace tuva
