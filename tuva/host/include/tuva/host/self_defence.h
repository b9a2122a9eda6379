// The host's protection of the product's own processes and files. Hosts may do without.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct ISelfDefenceControl : IObject {
    static constexpr InterfaceId kIid{0x72E05CCB};
    virtual result_t RegisterInvisibleProcess(std::uint32_t processId) = 0;
    // Nobody but the system may touch it. An unknown process is a failure.
    virtual result_t RegisterProtectedProcess(std::uint32_t processId) = 0;
    virtual result_t IsActive() = 0;                                 // a failure: no
    virtual result_t IsFileProtected(std::u16string_view path) = 0;  // 0 yes, 1 no
    // Takes over `selfProtection` from the settings of the profile "Product".
    virtual result_t FollowSettings(const bool& reserved, bool& changed) = 0;
};

}  // namespace tuva
