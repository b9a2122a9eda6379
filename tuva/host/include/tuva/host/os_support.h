// The host's support for this version of Windows.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IOsSupportService : IObject {
    static constexpr InterfaceId kIid{0x9E14A5EF};
    static constexpr std::uint32_t kSupportedMask = 3;  // one of these flags is enough
    virtual result_t GetFlags(std::uint32_t& flags) = 0;
};

// Optional service; this host doesn't provide it.
struct IAdaptationObserver : IObject {
    static constexpr InterfaceId kIid{0xAC6EF4DA};
    // The product has adapted to an upgraded system.
    virtual result_t OnAdaptationFinished() = 0;
};

// The product watches for metered connections only if this service exists. It has no functions.
struct IMeteredConnectionsSupport : IObject {
    static constexpr InterfaceId kIid{0x075D5F3A};
};

}  // namespace tuva
