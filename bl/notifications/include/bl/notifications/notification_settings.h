// The user's notification settings.
#pragma once

#include "ostrel/string.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

// The host knows the settings and their upgrader by these IDs and this name.
inline constexpr tuva::ClassId kNotificationSettingsClass{0x2EF97D68};
inline constexpr tuva::ClassId kNotificationSettingsUpgraderClass{0xBAA75EE6};
inline constexpr char16_t kNotificationSettingsService[] = u"bl.NotificationSettingsService";

// The component that shows a notification interprets the last three.
enum NotificationChannel : std::uint32_t {
    kSoundChannel = 0x1,
    kTrayChannel = 0x2,
    kChannel4 = 0x4,
    kChannel8 = 0x8,
    kChannel16 = 0x10,
};

struct NotificationSettingEntry {
    std::uint32_t id = 0;
    std::uint32_t parameter = 0;
    bool trayEnabled = true;
    bool channel8Enabled = true;
    bool soundEnabled = true;
    bool channel4Enabled = true;
    bool channel16Enabled = true;
    TUVA_RECORD(NotificationSettingEntry, ost::HashName("NotificationSettingEntry"), id, parameter,
                trayEnabled, channel8Enabled, soundEnabled, channel4Enabled, channel16Enabled)
};

struct NotificationSettings {
    bool notificationsEnabled = true;  // in the tray
    bool soundEnabled = true;
    tuva::vector_t<NotificationSettingEntry> entries;
    TUVA_RECORD(NotificationSettings, 0x1361ADB6, notificationsEnabled, soundEnabled, entries)
};

struct INotificationSettingsAccessor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E3E5217};
    // Returns 1 if the notification is unknown.
    virtual tuva::result_t SetIsEnabled(std::uint32_t id, std::uint32_t channels, bool enabled) = 0;
    // Both functions return 0x8000004C if the notification is unknown.
    virtual tuva::result_t IsEnabled(std::uint32_t id, NotificationChannel channel, bool& enabled) = 0;
    virtual tuva::result_t GetParameter(std::uint32_t id, std::uint32_t& parameter) = 0;
};

struct INotificationSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE27752AF};
    virtual tuva::result_t GetAccessor(tuva::InterfacePtr<INotificationSettingsAccessor>& accessor) = 0;
};

struct INotificationSettingsService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2CF7ABF0};
    virtual tuva::result_t SetNotificationsEnabled(bool enabled) = 0;
    // Counts the notifications that the user has hidden in the tray one by one.
    virtual tuva::result_t GetHiddenNotificationsCount(std::uint32_t& count) = 0;
    virtual tuva::result_t ResetAllHidden() = 0;
};

struct INotificationSettingsServiceEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9A4BD4CA};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x87032094};
    // Fired only by ResetAllHidden, perhaps before the new settings can be read.
    virtual tuva::result_t OnNotificationSettingsChanged() = 0;
};

// Both interfaces pass settings between the service manager and the logic, and return 0x80000046 for null.
struct IServiceSettingsInitializer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x39BC04B7};
    virtual tuva::result_t InitializeSettings(const NotificationSettings* settings) = 0;
};
struct IServiceSettingsConsumer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAA7723D8};
    virtual tuva::result_t ApplySettings(const NotificationSettings* settings) = 0;
    virtual tuva::result_t GetSettings(NotificationSettings& settings) = 0;
};

}  // namespace product_platform
