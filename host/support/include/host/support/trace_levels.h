// The stored levels of the trace channels.
#pragma once

#include <array>

#include "tuva/host/storage.h"

namespace host::support {

inline constexpr std::uint32_t kLastChannel = 4;
using TraceLevels = std::array<std::uint32_t, kLastChannel + 1>;  // index: channel (1 to 4); level 0: off

// `area` is the host's own storage area.
TraceLevels ReadTraceLevels(tuva::IStorage& area);

}  // namespace host::support
