// The update of the product to a new version, as its user interface drives it.
#pragma once

#include "tuva/events.h"

namespace bl::product_update {

enum class UiButton : std::uint32_t {
    ProblemListUpdate = 0,  // its call returns when the press has had its effect
    NewVersionScreenUpdate = 1,
    RemindMeLater = 2,
};

struct IProductUpdate : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDA441056};
    virtual tuva::result_t OnUiButton(UiButton button) = 0;
    // A migration of settings that may start keeps installations from starting. 0x80000066: an installation
    // runs; 0x80000068: one waits for the reboot that completes it.
    virtual tuva::result_t CanStartMigration() = 0;
};

// Updates begin when somebody has subscribed: there is a user interface then.
struct IProductUpdateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD13C08FD};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xAD0FCFF7};
};

}  // namespace bl::product_update
