// Which notifications the user wants, and where.
#pragma once

#include "tuva/object.h"

namespace product_platform {

enum NotificationChannel : std::uint32_t { kSoundChannel = 1, kTrayChannel = 2 };

struct INotificationSettingsAccessor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E3E5217};
    virtual tuva::result_t SetIsEnabled(std::uint32_t id, std::uint32_t channels, bool enabled) = 0;
    // These two answer 0x8000004C for an unknown notification.
    virtual tuva::result_t IsEnabled(std::uint32_t id, NotificationChannel channel, bool& enabled) = 0;
    virtual tuva::result_t GetParameter(std::uint32_t id, std::uint32_t& parameter) = 0;
};

struct INotificationSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE27752AF};
    virtual tuva::result_t GetAccessor(tuva::InterfacePtr<INotificationSettingsAccessor>& accessor) = 0;
};

}  // namespace product_platform
