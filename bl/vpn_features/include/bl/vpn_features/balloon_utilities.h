// How the logics of the VPN product show their balloons and take them down. None of these throws: a failure
// is traced, and is the result.
#pragma once

#include "tuva/service_locator.h"
#include "tuva/structure.h"

namespace vesp {

// In every user interface, also while the user wants quiet.
tuva::result_t PushBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                           const tuva::any_struct_t& params, std::string_view tag, std::uint32_t displayType);

// It waits until the user is at the machine.
tuva::result_t PushUserActivityBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                                       const tuva::any_struct_t& params, std::string_view tag,
                                       std::uint32_t displayType);

// Those that wait, and those on the screen.
tuva::result_t RevokeBalloonsByTag(tuva::IServiceLocator& locator, std::string_view tag);

}  // namespace vesp
