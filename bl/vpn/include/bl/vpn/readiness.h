// Tells whether the VPN can connect now, and if not, why.
#pragma once

#include "tuva/object.h"

namespace vesp {

enum class VpnReadinessState : std::uint32_t {
    Ready = 0,
    CheckInProgress = 1,
    NetworkError = 3,
    InfraError = 4
};

struct IVpnReadinessStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7389EEB5};
    virtual tuva::result_t GetState(VpnReadinessState& state) = 0;
    // Requests the lists of locations again.
    virtual tuva::result_t Refresh() = 0;
};

}  // namespace vesp
