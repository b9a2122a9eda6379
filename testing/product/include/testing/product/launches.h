// The programs that the product has started.
#pragma once

#include <ranges>
#include <stdexcept>

#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace host {

// The last one in a user's session. The service's own tools start beside those, at any time.
inline winapi::Program LastLaunchForUser(winapi::Machine& machine) {
    const std::vector<winapi::Program> launches = machine.processes().Launches();
    for (const winapi::Program& program : std::views::reverse(launches))
        if (program.session != 0) return program;
    throw std::runtime_error("no program was started for a user");
}

}  // namespace host
