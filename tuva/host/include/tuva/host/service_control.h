// The product as a Windows service.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IServiceControl : IObject {
    static constexpr InterfaceId kIid{0x25AD8470};
    virtual result_t SetAutoStartMode(bool automatic) = 0;
    virtual result_t GetRunMode(std::uint32_t& mode) = 0;  // 0: as a service
    virtual result_t ReportStopPending() = 0;
    virtual result_t StopService() = 0;  // only requests it; another thread stops the product
};

}  // namespace tuva
