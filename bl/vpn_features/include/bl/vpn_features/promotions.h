// Records that tell user interfaces which promotion to show.
#pragma once

#include "tuva/structure.h"

namespace bl::vpn_features {

struct IpProtectionPromotion {
    TUVA_RECORD(IpProtectionPromotion, 0xB0406632)
};
struct OtherDevicesPromotion {
    TUVA_RECORD(OtherDevicesPromotion, 0xF5C02A1F)
};

}  // namespace bl::vpn_features
