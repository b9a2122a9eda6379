// Values that the maker's server sets in the settings of the host's services.
#pragma once

#include "tuva/structure.h"

namespace ipm {

struct NamedFlag {
    tuva::string16_t name;
    tuva::string16_t value;
    TUVA_RECORD(NamedFlag, 0xE32E5520, name, value)
};

// One of the items of AppConfigSettings.
struct ServiceFlags {
    std::uint32_t serviceKey = 0;
    tuva::vector_t<NamedFlag> flags;
    TUVA_RECORD(ServiceFlags, 0xE32E551F, serviceKey, flags)
};

}  // namespace ipm
