// The door to the partner's security suite.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IHuxFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2886200A};
    virtual tuva::result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t& featureId) = 0;
};

struct IHuxFacadeProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2B93FDD1};
    // 0x80000063 and null while the suite isn't connected.
    virtual tuva::result_t GetFacade(tuva::InterfacePtr<IHuxFacade>& facade) = 0;
};

}  // namespace vesp
