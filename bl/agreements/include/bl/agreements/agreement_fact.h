// An agreement as sent to servers, which expect these short names.
#pragma once

#include "tuva/structure.h"

namespace bl::agreements {

struct AgreementFact {
    tuva::string8_t T;  // the agreement's ID
    tuva::string8_t V;  // its version
    bool A = false;     // accepted
    TUVA_RECORD(AgreementFact, 0xB15ACD43, T, V, A)
};

}  // namespace bl::agreements
