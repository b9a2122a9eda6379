// Reads the vendor's offers of updates.
#pragma once

#include <vector>

#include "bl/ipm/ipm_service.h"
#include "update_downloader.h"

namespace bl::updatable_ui {

// Keeps the order of the contents. Throws if one can't be parsed, so that none is used.
std::vector<UiUpdateOffer> ReadOffers(::ipm::IContentArray& contents, tuva::ITracer* tracer);

}  // namespace bl::updatable_ui
