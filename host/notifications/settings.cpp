// The notifications that the user can hide, and the command for it.
#include "host/process/settings.h"

#include "bl/ipm/news_items.h"
#include "bl/notifications/notification_settings.h"
#include "bl/vpn_features/notices.h"
#include "bl/vpn_features/user_survey.h"
#include "host/console/console.h"
#include "host/notifications/balloons.h"
#include "host/security/approval.h"

namespace host::notifications {
namespace {

using namespace product_platform;

// For notifications in the product's window, the ID is the type of the record.
constexpr auto kNews = static_cast<std::uint32_t>(ipm::GenericNewsItem::kSerId);
constexpr auto kSurvey = static_cast<std::uint32_t>(bl::vpn_features::SurveyMessageBox::kSerId);
constexpr auto kSegment = static_cast<std::uint32_t>(bl::vpn_features::SwitchedZephSegmentParams::kSerId);

// Notifications that are missing here are always shown, whatever the user has chosen.
constexpr std::uint32_t kKnownNotifications[] = {
    kTestNotification, 0x30065, 0x3006B, 0x300CC, 0x300CF, 0x300D0, 0x300D6,  0x300E0, 0x300E1,
    0x300E2,           0x30964, 0x40020, 0x40028, 0x4002E, 0x40043, 0x40069,  0x400C9, 0x400CE,
    0x400D5,           0x400D7, 0x400DC, 0x400DF, kNews,   kSurvey, kSegment,
};

// Ignores unknown notifications in the file: those of older versions, and those that users can't hide.
void RestoreKnownNotifications(NotificationSettings& imported, const NotificationSettings& own) {
    auto known = own.entries;
    for (NotificationSettingEntry& entry : known) {
        const auto chosen = std::ranges::find(imported.entries, entry.id, &NotificationSettingEntry::id);
        if (chosen == imported.entries.end()) continue;
        const std::uint32_t parameter = entry.parameter;
        entry = *chosen;
        entry.parameter = parameter;
    }
    imported.entries = std::move(known);
}

void Hide(tuva::IServiceLocator& product, const std::string& id) {
    const auto accessor = tuva::Get<INotificationSettingsAccessor>(product);
    const tuva::result_t result = accessor->SetIsEnabled(OptionNumber(id), kTrayChannel, false);
    tuva::Check(result);
    if (result == tuva::sFalse) throw std::runtime_error("unknown notification " + id);
}

void SayOrChoose(Console& console, Arguments arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    const auto service = tuva::Get<INotificationSettingsService>(product);
    const std::string what = arguments.empty() ? "" : arguments[0];
    if (!what.empty()) {
        tuva::any_struct_t stored;  // the approval doesn't depend on the values
        tuva::Check(console.host.services->GetServiceSettings(kNotificationSettingsService, stored));
        RequireApprovedChange(console, stored);
    }
    if (what == "on" || what == "off") tuva::Check(service->SetNotificationsEnabled(what == "on"));
    if (what == "hide") Hide(product, arguments[1]);
    if (what == "reset") tuva::Check(service->ResetAllHidden());

    NotificationSettings settings;
    tuva::Check(tuva::Get<IServiceSettingsConsumer>(product)->GetSettings(settings));
    std::uint32_t hidden = 0;
    tuva::Check(service->GetHiddenNotificationsCount(hidden));
    console.Say(std::string("Notifications are ") + (settings.notificationsEnabled ? "on; " : "off; ") +
                std::to_string(hidden) + (hidden == 1 ? " is hidden." : " are hidden."));
}

}  // namespace

void DefineSettings(Host& host) {
    NotificationSettings defaults;
    for (const std::uint32_t id : kKnownNotifications) defaults.entries.push_back({.id = id});
    DefineSettingsObject(*host.locator, *host.services,
                         {.name = kNotificationSettingsService,
                          .clsid = kNotificationSettingsClass,
                          .defaults = tuva::any_struct_t(defaults),
                          .isUsersChoice = true,
                          .restore = Restore<NotificationSettings>(RestoreKnownNotifications)},
                         &IServiceSettingsInitializer::InitializeSettings,
                         &IServiceSettingsConsumer::ApplySettings);
}

extern const Command kNotifications{
    "notifications",
    "[on | off | hide ID | reset]",
    "Show or change which notifications appear",
    SayOrChoose,
    "Example: \"notifications hide 0x40000\" hides the balloons of \"balloon\". Each balloon shows its ID.\n"
    "\"reset\" shows all hidden notifications again.",
    kMayPrompt};

}  // namespace host::notifications
