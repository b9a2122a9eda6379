// Flags that the vendor's server sets in the settings of host services.
#pragma once

#include "tuva/structure.h"

namespace ipm {

struct NamedFlag {
    tuva::string16_t name;
    tuva::string16_t value;
    TUVA_RECORD(NamedFlag, 0xE32E5520, name, value)
};

// An element of AppConfigSettings::settings.
struct ServiceFlags {
    std::uint32_t serviceKey = 0;
    tuva::vector_t<NamedFlag> flags;
    TUVA_RECORD(ServiceFlags, 0xE32E551F, serviceKey, flags)
};

}  // namespace ipm
