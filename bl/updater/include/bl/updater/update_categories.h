// Determines which components, also called categories, this installation needs from the updater.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

using UpdateCategories = tuva::vector_t<tuva::string16_t>;

// Selects the profiles whose components are included.
enum class categories_suite : std::uint32_t {
    All = 0,
    Used = 1,           // enabled profiles, and those that are always included
    Configuration = 2,  // only for GetTaskFilters: no profiles, but the updater's own configuration
};

// Initiator of a run: the scheduler, or a type of task manager client.
enum class UpdaterStartInitiator : std::int32_t {
    Unknown = -1,
    Schedule = 0,
    UserInterface = 1,
    Process = 2,
    TrustedProcess = 3,
    ShellEx = 4,
};

struct IUpdateCategoriesProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3E132495};
    // Both functions append in ascending order. GetExpandedCategories then replaces all aliases in
    // `categories`.
    virtual tuva::result_t GetCategories(categories_suite suite, UpdateCategories& categories) = 0;
    virtual tuva::result_t GetExpandedCategories(categories_suite suite, UpdateCategories& categories) = 0;
    virtual tuva::result_t CheckComponent(
        std::u16string_view name) = 0;  // 0x80000066: must not be downloaded
};

struct IUpdatingCategories : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCEC7466B};
    virtual UpdateCategories GetUpdatingCategories() = 0;  // of the latest run
};

// Texts by which the updater selects downloads: "app=vesp 21.26.1.404:lang=en-US;de:...". Both functions
// return 0x8000006B if no filters are set.
struct IUpdateFilters : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD42B8CFC};
    // Describes the installation and, in "componentid", the components for one run.
    virtual tuva::result_t GetTaskFilters(categories_suite suite, UpdaterStartInitiator startType,
                                          tuva::string16_t& filters) = 0;
    virtual tuva::result_t GetServiceFilters(tuva::string16_t& filters) = 0;  // only the installation
};

struct ITaskUpdateCategories : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4CBA3126};
    // Returns the accepted categories in the profile's text "components", in upper case.
    virtual tuva::result_t GetCategories(std::string_view profile, UpdateCategories& categories) = 0;
};

// --- Events. A component is refused if one subscriber returns false or throws.

struct ITaskUpdateCategoryFilterEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0E930F96};
    virtual bool AcceptCategory(std::string_view profile, std::u16string_view category) = 0;
};

struct IComponentFilterEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x141A8D3E};
    virtual bool IsComponentAllowed(std::u16string_view name) = 0;
};

// Subscribers append components that no profile lists.
struct ICollectUpdateComponentsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE831669F};
    virtual tuva::result_t OnCollectUpdateComponents(categories_suite suite,
                                                     UpdateCategories& components) = 0;
};
struct ICollectTaskComponentsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x60853649};
    virtual tuva::result_t OnCollectTaskComponents(UpdaterStartInitiator startType,
                                                   UpdateCategories& components) = 0;
};

}  // namespace product_platform
