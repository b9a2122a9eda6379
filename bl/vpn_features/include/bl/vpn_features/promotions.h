// Promotions in user interfaces, which identify them by the type of the record.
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
