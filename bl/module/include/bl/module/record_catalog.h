// How the host learns of the records that the module's packages list.
#pragma once

#include "tuva/object.h"

namespace bl::module {

inline constexpr tuva::ClassId kRecordCatalogClass{0x7C1D52A4};  // a tuva::IMetaInfoProviderEx

}  // namespace bl::module
