// Which components the updater fetches for this installation.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kComponentsUpdaterClass{0x215A12B3};

// For the start only: these take no lock.
struct IComponentsUpdaterSetup : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x160D15CF};
    // They belong to every set of components.
    virtual tuva::result_t SetProductComponents(const tuva::vector_t<tuva::string16_t>& components) = 0;
    // They count, enabled or not. The texts must live as long as the logic.
    virtual tuva::result_t SetAlwaysIncludedProfiles(const tuva::vector_t<const char*>& profiles) = 0;
    virtual tuva::result_t SetAlwaysUpdateComponents(const tuva::vector_t<tuva::string16_t>& components) = 0;
    virtual tuva::result_t SetFilters(std::u16string_view filters) = 0;
};

}  // namespace product_platform
