// Updates that the maker offers in his settings for installed products.
#pragma once

#include <vector>

#include "bl/ipm/ipm_service.h"
#include "update_downloader.h"

namespace bl::updatable_ui {

// In the order of the contents. Throws when one of them can't be understood: then none is taken.
std::vector<UiUpdateOffer> ReadOffers(::ipm::IContentArray& contents, tuva::ITracer* tracer);

}  // namespace bl::updatable_ui
