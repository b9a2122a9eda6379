// Registration in the portal without a sign-in.
#pragma once

#include "bl/notifications/balloons.h"
#include "tuva/vector.h"

namespace product_platform {

// The portal's numbers for the vendor's products.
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
    Norvane4win = 42,  // also the unified ID
};

inline constexpr tuva::ClassId kTolkLogicClass{0x9D37EA75};

struct ITolkRegistration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5AEE8B5E};
    // Adds another product whose credentials may be tried, after earlier ones.
    virtual tuva::result_t AddRegistrationProduct(PortalApplicationId product) = 0;
    virtual tuva::result_t GetRegistrationProducts(tuva::vector_t<PortalApplicationId>& products) = 0;
    virtual tuva::result_t GetApplicationId(PortalApplicationId& own) = 0;
};

inline constexpr tuva::ClassId kTolkAutomaticRegistrationNotificationsClass{0x0EA46CF0};

struct ITolkAutomaticRegistrationNotificationsSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4C740B3E};
    // For the toast about a failed registration.
    virtual tuva::result_t SetToastDisplayMode(BalloonDisplayMode mode) = 0;
    // Writes successful registrations to the reports instead of showing them.
    virtual tuva::result_t SetReportMode(bool report) = 0;
};

}  // namespace product_platform
