// Keeps the service's working set small.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kMemoryManagerClass{0xC28C7F89};

struct IMemoryManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB76FEEF1};
    // Whether the most used pages are brought back after a trim.
    virtual tuva::result_t PerformWarmup(bool doWarmup) = 0;
    // Unless forced, only a working set that has grown is trimmed. A timer that runs keeps its period.
    virtual tuva::result_t SetPeriodicTrimInterval(std::uint32_t milliseconds, bool forceTrim) = 0;
};

}  // namespace product_platform
