// Class ID of the object that describes the module's records to the host.
#pragma once

#include "tuva/object.h"

namespace bl::module {

inline constexpr tuva::ClassId kRecordCatalogClass{0x7C1D52A4};  // serves tuva::IMetaInfoProviderEx

}  // namespace bl::module
