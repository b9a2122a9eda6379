// Host service that writes network traffic to files, for support.
#pragma once

#include "tuva/object.h"
#include "tuva/structure.h"

namespace tuva {

inline constexpr ClassId kTrafficDumper{0x324D43F0};

struct TrafficDumperSettings {
    bool enabled = false;
    TUVA_RECORD(TrafficDumperSettings, 0x516B36D9, enabled)
};

}  // namespace tuva
