// Stored use counts of the features that may ask for feedback.
#pragma once

#include "tuva/structure.h"

namespace bl::vpn_features {

struct VpnFeedbackTriggerInfo {
    std::uint32_t hitsCount = 0;
    std::uint32_t shownCount = 0;
    TUVA_RECORD(VpnFeedbackTriggerInfo, 0x96F93F17, hitsCount, shownCount)
};

struct VpnFeedbackTriggerInfoList {
    tuva::vector_t<VpnFeedbackTriggerInfo> items;  // indexed by trigger
    TUVA_RECORD(VpnFeedbackTriggerInfoList, 0xDA11F628, items)
};

}  // namespace bl::vpn_features
