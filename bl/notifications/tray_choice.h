#pragma once

#include "bl/notifications/notification_settings.h"

namespace bl::notifications {

// Returns true unless the user has switched the notification off, even if the settings can't be read.
inline bool UserWants(product_platform::INotificationSettings& settings, std::uint32_t notificationId) {
    tuva::InterfacePtr<product_platform::INotificationSettingsAccessor> accessor;
    if (Failed(settings.GetAccessor(accessor)) || !accessor) return true;
    bool enabled = true;
    const auto known = accessor->IsEnabled(notificationId, product_platform::kTrayChannel, enabled);
    return known != tuva::sOk || enabled;
}

}  // namespace bl::notifications
