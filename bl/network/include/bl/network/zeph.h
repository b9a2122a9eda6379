// The module's side of the reputation network.
#pragma once

#include "tuva/datetime.h"
#include "tuva/guid.h"
#include "tuva/structure.h"
#include "tuva/vector.h"

namespace product_platform {

enum class ZephSegmentKind : std::uint32_t { Unset = 0, Global = 1, National = 2 };

struct IZEPHMonitor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAD95B0C3};
    // For 183 days. It takes the question down.
    virtual tuva::result_t AcceptSegment(ZephSegmentKind kind, std::string_view name) = 0;
};

struct ISwitchedZephSegmentEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9822F476};
    // National: the user is about to be asked. Global, without a name: there is nothing to ask any more.
    virtual tuva::result_t OnSwitchedZephSegment(ZephSegmentKind kind, std::string_view name) = 0;
};

// The question to the user. Any answer accepts the segment.
struct AskSwitchedZEPHSegmentRequest {
    ZephSegmentKind kind = ZephSegmentKind::National;
    tuva::string8_t text;  // always empty
    TUVA_RECORD(AskSwitchedZEPHSegmentRequest, 0xED691832, kind, text)
};

// What the monitor stores.
struct ZephNotificationData {
    ZephSegmentKind zephSegment = ZephSegmentKind::Unset;
    tuva::string8_t zephSegmentName;
    bool accepted = false;
    tuva::DateTime lastSegmentAcceptedTime = tuva::DateTime::Invalid();
    TUVA_RECORD(ZephNotificationData, 0xD2FF9AC3, zephSegment, zephSegmentName, accepted,
                lastSegmentAcceptedTime)
};
struct ZephNotificationDataList {
    tuva::vector_t<ZephNotificationData> lst;  // as they were first seen
    tuva::string8_t currentSegmentName;
    TUVA_RECORD(ZephNotificationDataList, 0x3BCA5781, lst, currentSegmentName)
};

}  // namespace product_platform
