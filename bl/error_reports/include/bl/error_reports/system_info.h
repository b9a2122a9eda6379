// What the support wants to know of the machine, as a text file.
#pragma once

#include <functional>

#include "tuva/object.h"

namespace error_reporting {

struct ISystemInfoSaver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC801B5D6};
    // Blocks for as long as the tool runs, half an hour at most. There must be no such file yet. A higher
    // level says more. 0x80000051 within a second after `needToStop` has answered true.
    virtual tuva::result_t SaveSystemInfo(std::u16string_view resultPath, std::uint32_t level,
                                          const std::function<bool()>& needToStop) = 0;
};

}  // namespace error_reporting
