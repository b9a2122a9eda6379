#pragma once

#include <cstdint>

namespace ost {

enum class TaskState : std::uint32_t {
    NeverRun = 0,
    Starting = 0x300021,
    Running = 0x300031,
    Stopped = 0x94,
    Completed = 0xA0,
    Failed = 0x4000F0,
};

}  // namespace ost
