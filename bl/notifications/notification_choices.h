// Helpers that the notification settings share with their upgrader.
#pragma once

#include "bl/core/persistent_param.h"
#include "bl/notifications/notification_settings.h"

namespace bl::notifications {

// Finds a notification's entry by ID, and reads the sound choice of the setup program. FindEntry
// returns null for an unknown ID, or else a pointer into the given settings, which is valid only
// until their entries are replaced.
inline product_platform::NotificationSettingEntry* FindEntry(product_platform::NotificationSettings& settings,
                                                             std::uint32_t id) {
    const auto found =
        std::ranges::find(settings.entries, id, &product_platform::NotificationSettingEntry::id);
    return found == settings.entries.end() ? nullptr : &*found;
}

// The setup program's sound setting, until it is stored in the notification settings.
class EnableSounds {
public:
    explicit EnableSounds(product_platform::IBlPersistentStorage& storage)
        : value_(storage, {"NotificationSettingsService", "EnableSounds"}, kUnset) {}

    std::optional<bool> Get() const {
        const std::uint32_t value = value_;
        return value == kUnset ? std::nullopt : std::optional(value != 0);
    }
    // Reads and clears the choice under the value's lock, so that two callers can't both get it. A
    // stored 0 gives false, 1 gives true, and 0xFFFFFFFF gives no value.
    std::optional<bool> Take() {
        const std::scoped_lock lock(value_);
        const auto chosen = Get();
        if (chosen) value_ = kUnset;
        return chosen;
    }

private:
    static constexpr std::uint32_t kUnset = 0xFFFFFFFF;

    product_platform::PersistentParam<std::uint32_t> value_;
};

}  // namespace bl::notifications
