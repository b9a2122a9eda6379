// Makes guessing passwords slow, whichever way they come.
#pragma once

#include "tuva/service_locator.h"

namespace bl::security {

struct IGuessBrake : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E1F0B7A};
    // Returns after five seconds, or when the product stops. Callers wait one after the other, so guessing in
    // parallel gains nothing.
    virtual tuva::result_t Hold() = 0;
};

// For whoever is refused, before he learns of it. No product, no brake.
void HoldGuess(tuva::IServiceLocator& locator);

}  // namespace bl::security
