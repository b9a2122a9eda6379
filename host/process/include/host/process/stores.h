// The host's own stores in the data folder.
#pragma once

#include "tuva/object.h"

namespace host {

inline constexpr tuva::ClassId kHostArea{1};  // for the host's own values and the services' settings
inline constexpr char16_t kProfilesName[] = u"profiles.dat";

}  // namespace host
