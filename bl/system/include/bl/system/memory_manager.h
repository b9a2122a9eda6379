// Keeps the service's working set small.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kMemoryManagerClass{0xC28C7F89};

struct IMemoryManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB76FEEF1};
    // Sets whether the most used pages are loaded again after the first trim and after sleep.
    virtual tuva::result_t PerformWarmup(bool doWarmup) = 0;
    // Unless forced, trims only a working set that has grown. A running timer keeps its interval.
    virtual tuva::result_t SetPeriodicTrimInterval(std::uint32_t milliseconds, bool forceTrim) = 0;
};

}  // namespace product_platform
