/*
 * Tests the service that keeps the notification switches, and the upgrader that carries them over
 * from older settings. The service runs against a real service manager on the test machine's
 * storage, so a test can compare what the service answers with what is stored. The upgrader works
 * on three fake stores: the old settings, the defaults and the new settings. Both parts share the
 * sound choice that the setup program leaves behind, and Switches shortens a whole set of settings
 * to a string that is easy to compare.
 */
#include "bl/notifications/notification_settings.h"

#include "bl/core/init_mode.h"
#include "host/framework/settings_object.h"
#include "ostrel/records/bl_settings.h"
#include "testing/fake_settings_store.h"
#include "testing/logic_test.h"

namespace bl::notifications {

using namespace product_platform;

extern const LogicRegistryRecord kNotificationSettings;
extern const ServiceObject kNotificationSettingsUpgrader;

namespace {

using namespace tuva;
using ::testing::HasSubstr;

// The stored sound choice has this value once it has been applied, so that it isn't applied again.
constexpr std::uint32_t kUnset = 0xFFFFFFFF;

// Returns "TS 1:T- 2:-S": tray and sound, in general and for each entry.
std::string Switches(const NotificationSettings& settings) {
    const auto both = [](bool tray, bool sound) { return std::string{tray ? 'T' : '-', sound ? 'S' : '-'}; };
    std::string text = both(settings.notificationsEnabled, settings.soundEnabled);
    for (const NotificationSettingEntry& entry : settings.entries)
        text += " " + std::to_string(entry.id) + ":" + both(entry.trayEnabled, entry.soundEnabled);
    return text;
}

struct SoundsFixture : vesp::LogicTest {
    void ChooseInSetup(std::uint32_t sounds) { Store("NotificationSettingsService", "EnableSounds", sounds); }
    auto ChosenInSetup() { return Stored<std::uint32_t>("NotificationSettingsService", "EnableSounds"); }
};

// --- The service

struct NotificationSettingsTest : SoundsFixture {
    NotificationSettingsTest() {
        Check(storages.Open(ClassId{1}, storage));
        services = Make<host::ServiceManager>(storage, tuva::Get<ISerializerFactory>(*locator));
        Put<IServiceManager>(services);
        // Fields left out here keep the defaults of their type, which switch everything on: a
        // fresh service reads "TS 1:TS 2:TS".
        const NotificationSettings defaults{.entries = {{.id = 1, .parameter = 7}, {.id = 2}}};
        host::DefineSettingsObject(
            *locator, *services,
            {kNotificationSettingsService, kNotificationSettingsClass, any_struct_t(defaults)},
            &IServiceSettingsInitializer::InitializeSettings, &IServiceSettingsConsumer::ApplySettings);
        Register(kNotificationSettings);
    }
    // The service has to stop here, while the manager and the storages still exist: the members of
    // this class are destroyed before the base class's destructor runs.
    ~NotificationSettingsTest() override { Stop(); }

    auto Service() { return Get<INotificationSettingsService>(); }
    auto Accessor() {
        InterfacePtr<INotificationSettingsAccessor> accessor;
        Check(Get<INotificationSettings>()->GetAccessor(accessor));
        return accessor;
    }
    // Asks for each channel separately and combines the enabled ones. All five give 0x1F; without
    // sound (0x1) it is 0x1E, without the tray (0x2) 0x1D.
    std::uint32_t ChannelsOf(std::uint32_t id) {
        std::uint32_t channels = 0;
        for (const auto channel : {kSoundChannel, kTrayChannel, kChannel4, kChannel8, kChannel16}) {
            bool enabled = false;
            Check(Accessor()->IsEnabled(id, channel, enabled));
            if (enabled) channels |= channel;
        }
        return channels;
    }
    std::uint32_t Hidden() {
        // An unlikely start value, so that a call which succeeds without setting the count is
        // noticed.
        std::uint32_t count = 99;
        Check(Service()->GetHiddenNotificationsCount(count));
        return count;
    }
    // Reads from the service manager rather than from the service, and so shows what was stored.
    std::string AtTheHost() {
        NotificationSettings settings;
        Check(GetServiceSettings(*locator, u"bl.NotificationSettingsService", settings));
        return Switches(settings);
    }

    // The order matters: members are destroyed in reverse, so the manager goes first and the
    // storages it depends on last.
    host::PersistentStorages storages{u"C:\\Host", tracer};
    InterfacePtr<IPersistentStorage> storage;
    InterfacePtr<host::ServiceManager> services;
};

TEST_F(NotificationSettingsTest, SwitchesEachChannelAndTheWholeTray) {
    for (const std::uint32_t channels : {0x1, 0x2, 0x4, 0x8, 0x10, 0x3}) {
        EXPECT_EQ(Accessor()->SetIsEnabled(1, channels, false), sOk);
        // Only the given channels may change: for the mask 0x3, 0x1F becomes 0x1C. The call after
        // it restores all five for the next round.
        EXPECT_EQ(ChannelsOf(1), 0x1F & ~channels);
        EXPECT_EQ(Accessor()->SetIsEnabled(1, 0x1F, true), sOk);
    }
    EXPECT_THAT(Traces(), HasSubstr("Set isEnabled = 1 for sink mask 1f"));
    EXPECT_THAT(Traces(), HasSubstr("SetVisibility: 'hide' in tray for: 1 was set"));

    EXPECT_EQ(Service()->SetNotificationsEnabled(false), sOk);
    // The general switch takes the tray channel from each entry without touching the entry's own
    // flag. That is why nothing counts as hidden and the stored entries still read TS.
    EXPECT_EQ(ChannelsOf(2), 0x1D);
    EXPECT_EQ(Hidden(), 0);
    EXPECT_EQ(AtTheHost(), "-S 1:TS 2:TS");
}

TEST_F(NotificationSettingsTest, ReportsUnknownNotificationsButIgnoresUnknownChannels) {
    bool enabled = true;
    // 3 isn't a single channel. The call succeeds and leaves `enabled` as it was, even though
    // notification 3 doesn't exist either. With a valid channel, the unknown id is reported and
    // the output is cleared.
    EXPECT_EQ(Accessor()->IsEnabled(3, NotificationChannel{3}, enabled), sOk);
    EXPECT_TRUE(enabled);
    EXPECT_EQ(Accessor()->IsEnabled(3, kTrayChannel, enabled), eNotFound);
    EXPECT_FALSE(enabled);
    // sFalse is a success code, so a caller that checks only for failure won't notice that nothing
    // was changed.
    EXPECT_EQ(Accessor()->SetIsEnabled(3, kTrayChannel, false), sFalse);
    std::uint32_t parameter = 0;
    EXPECT_EQ(Accessor()->GetParameter(1, parameter), sOk);
    EXPECT_EQ(Accessor()->GetParameter(3, parameter), eNotFound);
    // Still the 7 of notification 1: a failed call leaves the output alone.
    EXPECT_EQ(parameter, 7);
    EXPECT_EQ(Get<IServiceSettingsConsumer>()->ApplySettings(nullptr), eInvalidArgument);
    EXPECT_EQ(Get<IServiceSettingsInitializer>()->InitializeSettings(nullptr), eInvalidArgument);
}

TEST_F(NotificationSettingsTest, AnnouncesAResetOnlyAfterStoringIt) {
    struct Sink final : Implements<INotificationSettingsServiceEvents> {
        result_t OnNotificationSettingsChanged() override { return ++changes, sOk; }
        std::atomic<int> changes = 0;
    };
    const auto sink = Make<Sink>();
    Subscribe<INotificationSettingsServiceEvents>(sink.get());
    Check(Accessor()->SetIsEnabled(1, kTrayChannel | kSoundChannel, false));
    Check(Accessor()->SetIsEnabled(2, kTrayChannel, false));
    Check(Service()->SetNotificationsEnabled(false));
    // Counts the entries whose own tray flag is off; the sound flag and the general switch play no
    // part.
    EXPECT_EQ(Hidden(), 2);
    // Fails a single write, so the second reset succeeds. The first must return the error and
    // announce nothing.
    machine.Fail("WriteFile", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(Service()->ResetAllHidden(), eAccessDenied);
    Settle();
    EXPECT_EQ(sink->changes, 0);

    EXPECT_EQ(Service()->ResetAllHidden(), sOk);
    Settle();
    EXPECT_EQ(sink->changes, 1);
    // The reset brings back only the tray flags of the entries. The sound of entry 1 and the
    // general tray switch stay off.
    EXPECT_EQ(AtTheHost(), "-S 1:T- 2:TS");
}

TEST_F(NotificationSettingsTest, KeepsTheOldSettingsWhenStoringFails) {
    // Fetched before the failure is set up, so that creating the service can't use it up.
    const auto service = Service();
    machine.Fail("WriteFile", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(service->SetNotificationsEnabled(false), eAccessDenied);
    EXPECT_EQ(ChannelsOf(1), 0x1F);
}

TEST_F(NotificationSettingsTest, AppliesTheSoundChoiceOfTheSetupProgram) {
    ChooseInSetup(0);
    // The choice counts for the service's answers at once, but reaches the stored settings only
    // with the post-install event.
    EXPECT_EQ(ChannelsOf(1), 0x1E);
    EXPECT_EQ(AtTheHost(), "TS 1:TS 2:TS");
    // The second round finds no choice any more and must keep what the first one stored.
    for (int time = 0; time < 2; ++time) {
        Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate);
        EXPECT_EQ(AtTheHost(), "T- 1:TS 2:TS");
        EXPECT_EQ(ChosenInSetup(), kUnset);
    }
}

// --- The upgrader

constexpr char16_t kService[] = u"bl.NotificationSettingsService";

struct NotificationSettingsUpgraderTest : SoundsFixture {
    NotificationSettingsUpgraderTest() {
        // Starts with a real choice, so that a test can tell whether an upgrade has cleared it.
        ChooseInSetup(1);
        defaults->services[kService] = any_struct_t(NotificationSettings{
            .entries = {{.id = 1, .parameter = 7}, {.id = 2}, {.id = 0x10003, .soundEnabled = false}}});
    }
    result_t Upgrade() {
        // Each call creates a new upgrader, so repeated upgrades in a test share only the stores.
        const auto upgrader = kNotificationSettingsUpgrader.create(*locator).As<ISettingsUpgrader>();
        return upgrader->Upgrade(nullptr, old.get(), defaults.get(), now.get());
    }
    const NotificationSettings& Upgraded() { return Cast<NotificationSettings>(now->services[kService]); }

    const InterfacePtr<vesp::FakeSettingsStore> old = Make<vesp::FakeSettingsStore>(),
                                                defaults = Make<vesp::FakeSettingsStore>(),
                                                now = Make<vesp::FakeSettingsStore>();
};

TEST_F(NotificationSettingsUpgraderTest, TakesTrayAndSoundFromTheOldVersion) {
    old->profiles["Product"] = std::make_unique<ost::cBLSettings>();
    // These settings take precedence over the profile beside them. The list of entries comes from
    // the defaults: 9 is dropped, and 2 and 65539 keep their default switches. Entry 1 takes over
    // only tray and sound, so its parameter stays 7 and channel 8 stays on.
    old->services[kService] = any_struct_t(NotificationSettings{
        false,
        false,
        {{.id = 9}, {.id = 1, .trayEnabled = false, .channel8Enabled = false, .soundEnabled = false}}});
    EXPECT_EQ(Upgrade(), sOk);
    EXPECT_EQ(Switches(Upgraded()), "-- 1:-- 2:TS 65539:T-");
    EXPECT_EQ(Upgraded().entries[0].parameter, 7);
    EXPECT_TRUE(Upgraded().entries[0].channel8Enabled);
    EXPECT_EQ(ChosenInSetup(), kUnset);
}

TEST_F(NotificationSettingsUpgraderTest, FlattensTheSettingsTreeOfTheOlderFramework) {
    const auto node = [](std::uint32_t high, std::uint32_t low, std::uint32_t tray, std::uint32_t sound) {
        ost::NotificationNode made;
        std::tie(made.highId, made.lowId, made.flagA, made.flagC) = std::tie(high, low, tray, sound);
        return made;
    };
    old->profiles["Product"] = std::make_unique<ost::cBLSettings>();
    ost::cBLSettings& product = *old->profiles["Product"].As<ost::cBLSettings>();
    product.notificationTree = node(0, 2, 1, 0);  // the root isn't an entry
    product.notificationTree.children = {node(0, 1, 0, 1), node(0, 9, 0, 0)};
    // Id 1 appears twice. The outer node is met first and wins, giving "-S" and not the "T-" of
    // the nested one. A flag is on when it isn't zero, so 5 means sound.
    product.notificationTree.children[0].children = {node(0, 1, 1, 0), node(1, 3, 0, 5)};
    EXPECT_EQ(Upgrade(), sOk);
    // 65539 is high id 1 times 65536 plus low id 3. Entry 2 keeps its default TS because only the
    // root carries that id.
    EXPECT_EQ(Switches(Upgraded()), "T- 1:-S 2:TS 65539:-S");
    EXPECT_EQ(ChosenInSetup(), kUnset);

    product.notificationsSwitch = 0;
    EXPECT_EQ(Upgrade(), sOk);
    EXPECT_FALSE(Upgraded().notificationsEnabled);
}

TEST_F(NotificationSettingsUpgraderTest, ChangesNothingWithoutReadableSettings) {
    EXPECT_EQ(Upgrade(), sOk);
    // A profile of the wrong type is an error, while having no old settings at all, as before, is
    // a success without effect.
    old->profiles["Product"] = std::make_unique<ost::NotificationNode>();
    EXPECT_TRUE(Failed(Upgrade()));
    old->services[kService] = any_struct_t(NotificationSettings());
    old->result = eAccessDenied;
    EXPECT_EQ(Upgrade(), eAccessDenied);
    EXPECT_THAT(Traces(), HasSubstr("bl::NotificationSettingsUpgrader::Upgrade failed: "));
    old->result = sOk;
    // Old settings alone aren't enough, because the entries are built from the defaults. They are
    // kept aside to be restored for the last case.
    const auto known = std::exchange(defaults->services, {});
    EXPECT_TRUE(Failed(Upgrade()));
    EXPECT_TRUE(now->services.empty());
    // The sound choice survives the failed upgrades, so a later one can still use it.
    EXPECT_EQ(ChosenInSetup(), 1);

    defaults->services = known;
    // Now reading works and only writing the result fails; that error has to reach the caller too.
    now->result = eLocked;
    EXPECT_EQ(Upgrade(), eLocked);
}

}  // namespace
}  // namespace bl::notifications
