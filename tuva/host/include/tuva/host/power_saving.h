// Parts of the host that are switched off in standby.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IRemoteCallsState : IObject {
    static constexpr InterfaceId kIid{0x039BB90A};
    virtual result_t EnableRemoteCalls(bool enable) = 0;
};

// Optional service; this host doesn't provide it.
struct IPowerMode : IObject {
    static constexpr InterfaceId kIid{0xAFECA75D};
    virtual result_t Enter() = 0;
    virtual result_t Leave() = 0;
};

}  // namespace tuva
