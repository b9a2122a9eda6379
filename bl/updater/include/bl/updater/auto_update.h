// When the updater runs by itself.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kAutoUpdateClass{0x288A7440};

struct IAutoUpdateInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4A7A6E5};
    // From an update that succeeded, or failed, to the next.
    virtual tuva::result_t GetSuccessPeriod(std::uint32_t& minutes) = 0;
    virtual tuva::result_t GetFailurePeriod(std::uint32_t& minutes) = 0;
    virtual tuva::result_t IsIdleUpdateNeeded() = 0;  // 1: no
    virtual tuva::result_t IsUpdateAuto(bool& isAuto) = 0;
    // Whether an installation that came with reduced bases updates without the start delay.
    virtual tuva::result_t SetHandlesReducedBases(bool handles) = 0;
};

}  // namespace product_platform
