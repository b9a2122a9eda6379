// Decides which processes may use the host's access points.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IAccessPointAuthorizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD86DAF92};
    // Returns 0x80000045 unless the client is a program of the product.
    virtual tuva::result_t Authorize(std::uint32_t accessPointId, std::uint32_t clientPid) = 0;
    // Both functions always return 1.
    virtual tuva::result_t Reserved2() = 0;
    virtual tuva::result_t Reserved3() = 0;
};

}  // namespace vesp
