// A permanent event that exists until the system stops. It distinguishes a restart of the service from a
// reboot.
#pragma once

#include <cstdint>

namespace bl::system {

struct ServiceSessionMarker {
    bool existed = false;
    std::uint32_t error = 0;  // Windows error or status if creating it failed
};
// Creates the marker unless it exists.
ServiceSessionMarker MarkServiceSession();

}  // namespace bl::system
