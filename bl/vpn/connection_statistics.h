// Statistics records for connection requests at startup or wake-up, by Wi-Fi protection, or for a website.
#pragma once

#include "tuva/structure.h"

namespace bl::vpn {

struct LocationConnectionStatistic {
    tuva::string8_t reserved1, reserved2, reserved3;
    tuva::string8_t location;  // empty: the optimal location
    tuva::string8_t profile;
    tuva::string8_t provider;
    tuva::string8_t trigger;
    TUVA_RECORD(LocationConnectionStatistic, 0x9B7805FE, reserved1, reserved2, reserved3, location, profile,
                provider, trigger)
};

struct MultiHopConnectionStatistic {
    tuva::string8_t reserved1, reserved2, reserved3;
    tuva::string8_t proxyLocation;
    tuva::string8_t location;
    tuva::string8_t provider;
    tuva::string8_t trigger;
    TUVA_RECORD(MultiHopConnectionStatistic, 0x313FF7D7, reserved1, reserved2, reserved3, proxyLocation,
                location, provider, trigger)
};

}  // namespace bl::vpn
