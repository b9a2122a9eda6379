// What is stored of the trace channels.
#pragma once

#include <array>

#include "tuva/host/storage.h"

namespace host::support {

inline constexpr std::uint32_t kLastChannel = 4;
using TraceLevels = std::array<std::uint32_t, kLastChannel + 1>;  // by channel, from 1 on; 0: off

// From the host's own area.
TraceLevels ReadTraceLevels(tuva::IStorage& area);

}  // namespace host::support
