// An agreement as servers hear of it. They expect the short names.
#pragma once

#include "tuva/structure.h"

namespace bl::agreements {

struct AgreementFact {
    tuva::string8_t T;  // which agreement
    tuva::string8_t V;  // its version
    bool A = false;     // accepted
    TUVA_RECORD(AgreementFact, 0xB15ACD43, T, V, A)
};

}  // namespace bl::agreements
