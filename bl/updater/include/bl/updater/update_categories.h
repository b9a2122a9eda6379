// The components that this installation needs from the updater, also called categories, and who has a say.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

using UpdateCategories = tuva::vector_t<tuva::string16_t>;

// Which profiles count.
enum class categories_suite : std::uint32_t {
    All = 0,
    Used = 1,           // the enabled ones
    Configuration = 2,  // only for GetTaskFilters: none, the updater's own configuration instead
};

// Who started a run: the scheduler, or a client of the task manager by its type.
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
    // Both append, in ascending order. The second then replaces every alias by what it stands for.
    virtual tuva::result_t GetCategories(categories_suite suite, UpdateCategories& categories) = 0;
    virtual tuva::result_t GetExpandedCategories(categories_suite suite, UpdateCategories& categories) = 0;
    virtual tuva::result_t CheckComponent(
        std::u16string_view name) = 0;  // 0x80000066: it must not be fetched
};

struct IUpdatingCategories : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCEC7466B};
    virtual UpdateCategories GetUpdatingCategories() = 0;  // of the run that began last
};

// Texts by which the updater chooses: "app=vesp 21.26.1.404:lang=en-US;de:...". 0x8000006B while there is
// none.
struct IUpdateFilters : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD42B8CFC};
    // The installation, and in "componentid" what one run shall fetch.
    virtual tuva::result_t GetTaskFilters(categories_suite suite, UpdaterStartInitiator startType,
                                          tuva::string16_t& filters) = 0;
    virtual tuva::result_t GetServiceFilters(tuva::string16_t& filters) = 0;  // the installation alone
};

struct ITaskUpdateCategories : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4CBA3126};
    // What the profile's text "components" names, in upper case.
    virtual tuva::result_t GetCategories(std::string_view profile, UpdateCategories& categories) = 0;
};

// --- Events. Where they ask, one subscriber that says no or throws is enough.

struct ITaskUpdateCategoryFilterEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0E930F96};
    virtual bool AcceptCategory(std::string_view profile, std::u16string_view category) = 0;
};

struct IComponentFilterEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x141A8D3E};
    virtual bool IsComponentAllowed(std::u16string_view name) = 0;  // for the run that is about to begin
};

// Subscribers append what no profile names.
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
