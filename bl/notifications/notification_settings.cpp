// The user's notification settings. Changes go to the host's service manager, which sends back a copy.
// Queries are answered from this copy.
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "notification_choices.h"
#include "tuva/expect.h"
#include "tuva/host/settings_modifier.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

using Entry = NotificationSettingEntry;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<INotificationSettingsServiceEvents>>;

// Answers on which channels a notification is enabled, and changes these switches. Queries read
// cache_ under generalLock_; only Keep replaces it, with the settings that InitializeSettings and
// ApplySettings receive. Changes don't touch cache_: they pass a function to
// UpdateNotificationSettings, which has the service manager's settings modified, so a query can
// give the old value until ApplySettings is called. The setup program's sound choice is laid over
// the first settings, and OnPostInstall then stores it with them. The table here links each
// channel to its switch in an entry.
constexpr std::pair<NotificationChannel, bool Entry::*> kSwitches[] = {
    {kSoundChannel, &Entry::soundEnabled},  {kTrayChannel, &Entry::trayEnabled},
    {kChannel4, &Entry::channel4Enabled},   {kChannel8, &Entry::channel8Enabled},
    {kChannel16, &Entry::channel16Enabled},
};

class NotificationSettingsService final
    : public Logic<
          NotificationSettingsService, ManagedByHost, Uses<tuva::IServiceManager>,
          Serves<IServiceSettingsConsumer, IServiceSettingsInitializer, INotificationSettingsAccessor>,
          Publishes<INotificationSettingsService, Subscribers, INotificationSettings>,
          CreatedBy<IStartupDelayedEvent, IPostInstallEvent, ISetSettingsEvent, IProductSettingsChangedEvent,
                    ICustomizeSettingsEvent, ICustomizeNamedSettingsEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kNotificationSettingsClass;
    static constexpr char kName[] = "NotificationSettingsService";
    using Logic::Logic;

    // --- Queries

    result_t GetAccessor(tuva::InterfacePtr<INotificationSettingsAccessor>& accessor) override {
        accessor = tuva::InterfacePtr<INotificationSettingsAccessor>(this);
        return tuva::sOk;
    }

    // `channel` has to equal one value of kSwitches. For another one, such as two channels
    // combined, the call succeeds and leaves `enabled` as it was, so the caller has to set it
    // beforehand.
    result_t IsEnabled(std::uint32_t id, NotificationChannel channel, bool& enabled) override {
        const auto known = std::ranges::find(kSwitches, channel, [](const auto& pair) { return pair.first; });
        if (known == std::end(kSwitches)) return tuva::sOk;

        std::scoped_lock lock(generalLock_);
        const Entry* const entry = FindCached(id);
        // Set for an unknown ID too, so that a caller who ignores eNotFound reads false.
        enabled = entry && entry->*known->second;
        if (!entry) return tuva::eNotFound;
        // The other channels have no general switch, so the entry alone decides.
        if (channel != kSoundChannel && channel != kTrayChannel) return tuva::sOk;

        const bool sound = channel == kSoundChannel;
        if (!enabled) {
            TUVA_TRACE(tracer(), 700)
                << (sound ? "Sound" : "Tray") << " notification " << id << " is turned off";
        }
        // Both switches have to be on: an entry with soundEnabled true still gives false while
        // cache_.soundEnabled is false. The trace above comes first, so it reports only the
        // entry's own switch.
        enabled &= sound ? cache_.soundEnabled : cache_.notificationsEnabled;
        return tuva::sOk;
    }

    result_t GetParameter(std::uint32_t id, std::uint32_t& parameter) override {
        std::scoped_lock lock(generalLock_);
        const Entry* const entry = FindCached(id);
        if (!entry) return tuva::eNotFound;
        parameter = entry->parameter;
        return tuva::sOk;
    }

    result_t GetHiddenNotificationsCount(std::uint32_t& count) override {
        // Counts in a copy, so the lock isn't held meanwhile. Only the entries' own tray switches
        // matter: with true, false, false the result is 2, even if notificationsEnabled is off.
        // `count` stays unchanged on failure.
        NotificationSettings settings;
        const result_t result = TUVA_TRY(tracer(), GetSettings(settings));
        if (Succeeded(result))
            count =
                static_cast<std::uint32_t>(std::ranges::count(settings.entries, false, &Entry::trayEnabled));
        return result;
    }

    // --- Changes

    result_t SetNotificationsEnabled(bool enabled) override {
        return UpdateNotificationSettings([&](NotificationSettings& settings) {
            if (std::exchange(settings.notificationsEnabled, enabled) == enabled) {
                TUVA_TRACE(tracer(), 700) << "SetNotificationsEnabled: state is already set";
            } else {
                TUVA_TRACE(tracer(), 700)
                    << "SetNotificationsEnabled: '" << (enabled ? "show" : "hide") << "' was set";
            }
        });
    }

    result_t SetIsEnabled(std::uint32_t id, std::uint32_t channels, bool enabled) override {
        return UpdateNotificationSettings([&](NotificationSettings& settings) {
            // No entry is added for an unknown ID; the settings stay as they are.
            Entry* const entry = FindEntry(settings, id);
            if (!entry) {
                TUVA_TRACE(tracer(), 300) << "SetVisibility: settings not found";
                return tuva::sFalse;
            }
            TUVA_TRACE(tracer(), 700)
                << "Set isEnabled = " << enabled << " for sink mask " << tuva::trace::hex << channels;
            // Has to come before the loop, because it compares the old tray switch with the new
            // value.
            if (channels & kTrayChannel) TraceVisibility(*entry, enabled);
            // `channels` is a mask. With kSoundChannel | kTrayChannel, both switches get the value
            // and the other three keep theirs.
            for (const auto& [channel, isOn] : kSwitches)
                if (channels & channel) entry->*isOn = enabled;
            return tuva::sOk;
        });
    }

    result_t ResetAllHidden() override {
        TUVA_TRACE(tracer(), 700) << "ResetAllHidden called";
        return Guarded([this] {
            const result_t result = UpdateNotificationSettings([](NotificationSettings& settings) {
                // Turns on only the entries' own switches. While notificationsEnabled is off,
                // IsEnabled still answers false for the tray.
                for (Entry& entry : settings.entries) entry.trayEnabled = true;
            });
            if (Succeeded(result))  // subscribers tell the user about the reset
                PushTask([this] {
                    // Fired from a task, so that subscribers don't run inside this call. The other
                    // changes here don't fire it.
                    Subscribers::Fire(&INotificationSettingsServiceEvents::OnNotificationSettingsChanged);
                });
            return result;
        });
    }

    result_t OnPostInstall(InstallReason) override {
        return Guarded([&] {
            // Take clears the stored choice, so it is applied once and can't override a later
            // change by the user.
            const auto sounds = enableSounds_.Take();
            if (!sounds) return tuva::sOk;
            TUVA_TRACE(tracer(), 700) << "Apply installation settings";
            return SetSoundEnabled(*sounds);
        });
    }

    // --- The service manager

    result_t InitializeSettings(const NotificationSettings* settings) override {
        if (!TUVA_EXPECT(tracer(), settings)) return tuva::eInvalidArgument;
        return Guarded([&] {
            NotificationSettings first = *settings;
            // Get and not Take, because this changes only the copy, and OnPostInstall still needs
            // the choice to store it. A stored 0 turns the sound off whatever the settings say;
            // without a choice, their value stays.
            first.soundEnabled = enableSounds_.Get().value_or(first.soundEnabled);
            Keep(std::move(first));
        });
    }

    result_t ApplySettings(const NotificationSettings* settings) override {
        TUVA_TRACE(tracer(), 700) << "Notification settings updated";
        if (!TUVA_EXPECT(tracer(), settings)) return tuva::eInvalidArgument;
        return Guarded([&] { Keep(*settings); });
    }

    result_t GetSettings(NotificationSettings& settings) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            settings = cache_;
        });
    }

    // --- These events only create the logic

    result_t OnStartupDelayed() override { return tuva::sOk; }
    result_t OnSetSettings(const ost::Serializable&) override { return tuva::sOk; }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable&) override {
        return tuva::sOk;
    }
    result_t OnCustomizeSettings(std::string_view, ost::Serializable&, std::int32_t, ost::CustomizeReason,
                                 void*) override {
        return tuva::sOk;
    }
    result_t OnCustomizeNamedSettings(std::string_view, ost::Serializable&) override { return tuva::sOk; }

private:
    // Call under generalLock_.
    const Entry* FindCached(std::uint32_t id) {
        // The pointer leads into cache_, and Keep may replace the entries as soon as the lock is
        // released.
        const Entry* const entry = FindEntry(cache_, id);
        if (!entry) {
            TUVA_TRACE(tracer(), 300) << "Notification " << id << " is unknown";
        }
        return entry;
    }

    // Takes the settings by value, so that a copy is made before the lock and only the move
    // happens under it.
    void Keep(NotificationSettings settings) {
        std::scoped_lock lock(generalLock_);
        cache_ = std::move(settings);
    }

    // The callers' functions refer to local parameters, so they may only run before this call
    // returns.
    template <class Change>
    result_t UpdateNotificationSettings(Change change) {
        return Guarded([&] {
            return tuva::TraceFailure(tracer(),
                                      tuva::ModifyServiceSettings<NotificationSettings>(
                                          Get<tuva::IServiceManager>(), kClassId, change),
                                      "UpdateServiceSettings");
        });
    }

    result_t SetSoundEnabled(bool enabled) {
        return UpdateNotificationSettings([&](NotificationSettings& settings) {
            if (std::exchange(settings.soundEnabled, enabled) == enabled) {
                TUVA_TRACE(tracer(), 700) << "Set sound enabled: state is already set";
            } else {
                TUVA_TRACE(tracer(), 700) << "Set sound enabled: '" << (enabled ? "yes" : "no");
            }
        });
    }

    void TraceVisibility(const Entry& entry, bool visible) const {
        if (entry.trayEnabled == visible) {
            TUVA_TRACE(tracer(), 700) << "SetVisibility: state for " << entry.id << " already set";
        } else {
            TUVA_TRACE(tracer(), 700) << "SetVisibility: '" << (visible ? "show" : "hide")
                                      << "' in tray for: " << entry.id << " was set";
        }
    }

    NotificationSettings cache_;  // guarded by generalLock_
    // Base classes are built before members, so context() can already be used here.
    EnableSounds enableSounds_{*tuva::Get<IBlPersistentStorage>(*context().locator)};
};

}  // namespace

extern const LogicRegistryRecord kNotificationSettings =
    LogicRegistryRecord::Of<NotificationSettingsService>();

}  // namespace bl::notifications
