// What the host can do on this version of Windows.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IOsSupportService : IObject {
    static constexpr InterfaceId kIid{0x9E14A5EF};
    static constexpr std::uint32_t kSupportedMask = 3;  // either of these flags will do
    virtual result_t GetFlags(std::uint32_t& flags) = 0;
};

// Hosts may do without; ours does.
struct IAdaptationObserver : IObject {
    static constexpr InterfaceId kIid{0xAC6EF4DA};
    // The product has adapted itself to an upgraded system.
    virtual result_t OnAdaptationFinished() = 0;
};

// A host that has this service wants paid connections to be noticed. Nothing is asked of it.
struct IMeteredConnectionsSupport : IObject {
    static constexpr InterfaceId kIid{0x075D5F3A};
};

}  // namespace tuva
