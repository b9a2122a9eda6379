// National segments of the reputation network, which the user must accept.
#pragma once

#include "tuva/datetime.h"
#include "tuva/guid.h"
#include "tuva/structure.h"
#include "tuva/vector.h"

namespace product_platform {

enum class ZephSegmentKind : std::uint32_t { Unset = 0, Global = 1, National = 2 };

struct IZEPHMonitor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAD95B0C3};
    // Accepts the segment for 183 days, and closes the question.
    virtual tuva::result_t AcceptSegment(ZephSegmentKind kind, std::string_view name) = 0;
};

struct ISwitchedZephSegmentEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9822F476};
    // National: the user must accept the segment. Global, with an empty name: nothing needs to be accepted.
    virtual tuva::result_t OnSwitchedZephSegment(ZephSegmentKind kind, std::string_view name) = 0;
};

// Any answer accepts the segment.
struct AskSwitchedZEPHSegmentRequest {
    ZephSegmentKind kind = ZephSegmentKind::National;
    tuva::string8_t text;  // always empty
    TUVA_RECORD(AskSwitchedZEPHSegmentRequest, 0xED691832, kind, text)
};

// Stored by the monitor.
struct ZephNotificationData {
    ZephSegmentKind zephSegment = ZephSegmentKind::Unset;
    tuva::string8_t zephSegmentName;
    bool accepted = false;
    tuva::DateTime lastSegmentAcceptedTime = tuva::DateTime::Invalid();
    TUVA_RECORD(ZephNotificationData, 0xD2FF9AC3, zephSegment, zephSegmentName, accepted,
                lastSegmentAcceptedTime)
};
struct ZephNotificationDataList {
    tuva::vector_t<ZephNotificationData> lst;  // in the order of their first use
    tuva::string8_t currentSegmentName;
    TUVA_RECORD(ZephNotificationDataList, 0x3BCA5781, lst, currentSegmentName)
};

}  // namespace product_platform
