#include "bl/core/package.h"

#include "bl/agreements/agreement_fact.h"

namespace bl::agreements {

using namespace product_platform;

extern const Package kPackage{
    .records = tuva::kRecords<AgreementFact>,
};

}  // namespace bl::agreements
