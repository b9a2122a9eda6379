// The vendor's update servers.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace updater {

struct ISourcesProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1A009446};
    // Appends one server address to each list, if known.
    virtual tuva::result_t GetSources(tuva::vector_t<tuva::string16_t>& https,
                                      tuva::vector_t<tuva::string16_t>& http) = 0;
};

}  // namespace updater
