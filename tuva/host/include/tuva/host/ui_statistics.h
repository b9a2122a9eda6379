// Named events for statistics of the user interface. Optional service.
#pragma once

#include <string_view>

#include "tuva/object.h"

struct IUiStatisticsSender : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x54E84F5B};
    virtual tuva::result_t SendEvent(std::string_view name) = 0;
    virtual tuva::result_t SendEvent(std::string_view name, std::uint8_t first, std::uint8_t second) = 0;
};
