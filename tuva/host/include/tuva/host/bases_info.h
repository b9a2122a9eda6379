// What a host with anti-virus bases knows of them. Ours has none, and doesn't serve the provider.
#pragma once

#include "tuva/datetime.h"
#include "tuva/events.h"

namespace tuva {

enum class BasesSet : std::uint32_t { Full = 0, Reduced = 1 };

struct BasesInfo {
    DateTime date;  // of their release
    BasesSet set = BasesSet::Full;
};

struct IAVBasesInfoProvider2 : IObject {
    static constexpr InterfaceId kIid{0x32450566};
    virtual result_t GetBasesInfo(BasesInfo& info) = 0;
};

struct IBasesTypeEvents : IObject {
    static constexpr InterfaceId kIid{0x79BD5D10};
    static constexpr InterfaceId kSubscriptionIid{0x23CDB7F3};
    virtual result_t OnBasesTypeChanged(std::uint32_t type, std::uint32_t kind) = 0;
};

}  // namespace tuva
