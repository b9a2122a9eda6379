// Controls which components the updater downloads.
#pragma once

#include <utility>

#include "tuva/datetime.h"
#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kComponentsUpdaterClass{0x215A12B3};

struct IComponentsUpdaterSetup : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x160D15CF};
    // Includes these components regardless of the profiles.
    virtual tuva::result_t SetProductComponents(const tuva::vector_t<tuva::string16_t>& components) = 0;
    // Includes the components of these profiles even if they are disabled. Copies the names.
    virtual tuva::result_t SetAlwaysIncludedProfiles(const tuva::vector_t<const char*>& profiles) = 0;
    virtual tuva::result_t SetAlwaysUpdateComponents(const tuva::vector_t<tuva::string16_t>& components) = 0;
    virtual tuva::result_t SetFilters(std::u16string_view filters) = 0;
};

// --- Queries from the host

struct ComponentInformation {
    tuva::DateTime releaseDate = tuva::DateTime::Invalid();
    tuva::vector_t<std::pair<tuva::string8_t, tuva::string8_t>> properties;  // key, value
};
struct IComponentInformation : tuva::IObject {
    virtual tuva::result_t GetComponentInformation(ComponentInformation& component) = 0;
};

struct IComponentsUpdateChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2BD62D1A};
    // Returns 0 to download the component and 1 to skip it. `local` may be null.
    virtual tuva::result_t ShouldUpdateComponent(std::string_view name, IComponentInformation* local,
                                                 IComponentInformation& offered) = 0;
};

struct IProductMalfunctionState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEE8D2DFC};
    virtual bool IsMalfunction() = 0;
};

struct ITaskRunNeededEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0283CD98};
    virtual bool IsTaskRunNeeded(std::string_view task) = 0;
};

}  // namespace product_platform
