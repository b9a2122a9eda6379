// Profiles of the installation that an upgrade replaces. Its tuva::ISettingsStore also implements this.
#pragma once

#include "ostrel/record.h"
#include "tuva/vector.h"

namespace ost {

struct IOstrelSettingsStore : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4491133};
    virtual tuva::result_t GetProfileNames(tuva::vector_t<tuva::string8_t>& names) = 0;
    virtual tuva::result_t GetProfileSettings(std::string_view name, SerializablePtr& settings) = 0;
};

}  // namespace ost
