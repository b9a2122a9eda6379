// Registration in the customer portal without the user signing in.
#pragma once

#include "bl/notifications/balloons.h"
#include "tuva/vector.h"

namespace product_platform {

// The maker's products as the portal numbers them.
enum class PortalApplicationId : std::uint32_t {
    Wend = 0,
    Hux = 1,
    Dov = 2,
    Tarq = 5,
    Velm = 17,
    Mirl = 18,
    Zozazid = 20,
    MarloPc = 21,
    Fev = 27,
    Vesp = 28,
    Vire = 29,
    Norvane4win = 42,  // also the unified id
};

inline constexpr tuva::ClassId kTolkLogicClass{0x9D37EA75};

struct ITolkRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5AEE8B5E};
    // Other products whose credentials may be tried, in the order they were added.
    virtual tuva::result_t AddRegistrationProduct(PortalApplicationId product) = 0;
    virtual tuva::result_t GetRegistrationProducts(tuva::vector_t<PortalApplicationId>& products) = 0;
    virtual tuva::result_t GetApplicationId(PortalApplicationId& own) = 0;
};

inline constexpr tuva::ClassId kTolkAutomaticRegistrationNotificationsClass{0x0EA46CF0};

struct ITolkAutomaticRegistrationNotificationsSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4C740B3E};
    // Of the toast that says a registration has failed.
    virtual tuva::result_t SetToastDisplayMode(BalloonDisplayMode mode) = 0;
    // A registration is then written to the reports instead of shown.
    virtual tuva::result_t SetReportMode(bool report) = 0;
};

}  // namespace product_platform
