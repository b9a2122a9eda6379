// Saves a text file about the machine for error reports.
#pragma once

#include <functional>

#include "tuva/object.h"

namespace error_reporting {

struct ISystemInfoSaver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC801B5D6};
    // Blocks while the tool runs, for up to half an hour. `resultPath` must not exist yet. A higher `level`
    // gives more details. Returns 0x80000051 if `needToStop`, which is called every second, returns true.
    virtual tuva::result_t SaveSystemInfo(std::u16string_view resultPath, std::uint32_t level,
                                          const std::function<bool()>& needToStop) = 0;
};

}  // namespace error_reporting
