// Time since the system started.
#pragma once

#include "tuva/object.h"

namespace system_services {

struct ISystemUptime : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x55398936};
    virtual tuva::result_t GetUptime(std::uint64_t& uptime) = 0;  // in units of 100 ns
};

}  // namespace system_services
