// Which processes may use the host's access points.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IAccessPointAuthorizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD86DAF92};
    // 0x80000045 for all but the product's own programs.
    virtual tuva::result_t Authorize(std::uint32_t accessPointId, std::uint32_t clientPid) = 0;
    // The product has no opinion on these two: they answer 1.
    virtual tuva::result_t Reserved2() = 0;
    virtual tuva::result_t Reserved3() = 0;
};

}  // namespace vesp
