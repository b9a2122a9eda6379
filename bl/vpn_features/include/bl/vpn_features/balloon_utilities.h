// Shows and revokes balloons of the VPN product. Functions trace and return failures instead of throwing.
#pragma once

#include "tuva/service_locator.h"
#include "tuva/structure.h"

namespace vesp {

// Shows the balloon in every user interface, even in quiet modes.
tuva::result_t PushBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                           const tuva::any_struct_t& params, std::string_view tag, std::uint32_t displayType);

// Shows the balloon when the user is at the machine.
tuva::result_t PushUserActivityBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                                       const tuva::any_struct_t& params, std::string_view tag,
                                       std::uint32_t displayType);

// Removes waiting and visible balloons.
tuva::result_t RevokeBalloonsByTag(tuva::IServiceLocator& locator, std::string_view tag);

}  // namespace vesp
