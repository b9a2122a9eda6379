// What the updater tells the statistics after it has rebuilt the bases.
#pragma once

#include "tuva/structure.h"

namespace bl::updater {

struct BasesRebuildStatistics {
    std::uint32_t eventCode = 0, resultCode = 0;
    tuva::string16_t text, reservedText1, reservedText2;
    std::uint32_t reserved1 = 0, reserved2 = 0;
    TUVA_RECORD(BasesRebuildStatistics, 0xBC0DAA61, eventCode, resultCode, text, reservedText1, reservedText2,
                reserved1, reserved2)
};

}  // namespace bl::updater
