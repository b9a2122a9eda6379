// The corner of the screen in which a user interface shows balloons.
#pragma once

#include <functional>
#include <memory>

#include "bl/core/ui_session_id.h"
#include "tuva/service_locator.h"

namespace host {

// Fetches the balloons for this user interface while the answer lives. `show` is called on any thread.
std::shared_ptr<void> ShowBalloons(tuva::IServiceLocator& product, product_platform::UiSessionId ui,
                                   std::function<void(std::string_view line)> show);

}  // namespace host
