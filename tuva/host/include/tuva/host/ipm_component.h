// The engine of in-product messages.
#pragma once

#include <span>

#include "tuva/structure.h"

namespace ipm_pdk {

// What the user did with messages. Action is "Show" or "Click".
struct ApplicationButton {
    tuva::string8_t ActionButtonId, Action, ContentId;
    TUVA_RECORD(ApplicationButton, 0x139AD078, ActionButtonId, Action, ContentId)
};
struct ContentRead {
    tuva::vector_t<tuva::string8_t> Contents;
    TUVA_RECORD(ContentRead, 0xAAA30075, Contents)
};
struct LicenseNotification {
    tuva::string8_t ActionButtonId, Action, RegionName, ContentId;
    TUVA_RECORD(LicenseNotification, 0x9E831B48, ActionButtonId, Action, RegionName, ContentId)
};

struct IIpmComponent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x76845167};
    // Each is one of the records above in JSON, without the braces around it.
    virtual tuva::result_t SendStatistics(std::span<const std::string_view> items) = 0;
};

}  // namespace ipm_pdk
