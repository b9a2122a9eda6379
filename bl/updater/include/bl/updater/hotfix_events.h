// Events of an update that replaces binaries of the service.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IHotfixUpdateStartedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEA7F9ADA};
    virtual tuva::result_t OnHotfixUpdateStarted() = 0;
};

struct IHotfixUpdateFinishedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1919E3D8};
    virtual tuva::result_t OnHotfixUpdateFinished(std::u16string_view names) = 0;  // hotfixes joined by "."
};

}  // namespace product_platform
