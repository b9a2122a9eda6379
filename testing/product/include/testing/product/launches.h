#pragma once

#include <ranges>
#include <stdexcept>

#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace host {

// Returns the last program started for a user. The service's own tools, which can start at any time, don't
// count.
inline winapi::Program LastLaunchForUser(winapi::Machine& machine) {
    const std::vector<winapi::Program> launches = machine.processes().Launches();
    for (const winapi::Program& program : std::views::reverse(launches))
        if (program.session != 0) return program;
    throw std::runtime_error("no program was started for a user");
}

}  // namespace host
