// Statistics record about a run of the updater.
#pragma once

#include "tuva/structure.h"

namespace bl::updater {

struct BasesRebuildStatistics {
    enum Event : std::uint32_t {
        ServerDateKnown = 0xD3E715A6,  // text: the date of the updates on the server
        UpdateFetched = 0x5915EB7F,    // text: the date of the downloaded updates
        UpdateEnded = 0x4EACFFB5,      // resultCode: the result
        BasesRebuilt = 0x53F2C66C,     // resultCode: the result
    };
    static constexpr std::uint32_t kCompleted = 0x05DCFF00;  // a value of resultCode

    std::uint32_t eventCode = 0, resultCode = 0;
    tuva::string16_t text, reservedText1, reservedText2;
    std::uint32_t reserved1 = 0, reserved2 = 0;
    TUVA_RECORD(BasesRebuildStatistics, 0xBC0DAA61, eventCode, resultCode, text, reservedText1, reservedText2,
                reserved1, reserved2)
};

}  // namespace bl::updater
