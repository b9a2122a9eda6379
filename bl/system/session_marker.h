// A permanent event: it outlives the service but not the system, and so tells a restart from a reboot.
#pragma once

#include <cstdint>

namespace bl::system {

struct ServiceSessionMarker {
    bool existed = false;
    std::uint32_t error = 0;  // of making it: a Windows error or a status
};
// Leaves the marker, unless it is there.
ServiceSessionMarker MarkServiceSession();

}  // namespace bl::system
