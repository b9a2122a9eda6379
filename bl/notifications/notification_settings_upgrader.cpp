// Keeps the user's notification settings in an upgrade. The new version determines which notifications exist.
#include "bl/core/package.h"
#include "notification_choices.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/settings_store.h"
#include "tuva/host/upgrade.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::Check;
using tuva::ISettingsStore;
using tuva::result_t;

// Builds the settings of the new version from its defaults and the user's old choices. CarryOver
// starts with the settings in newDefaults, then merges the switches from the old service settings
// or, if there are none, from the tree in the old product profile. Entries are matched by ID and
// none is added, so old notifications that the defaults lack are dropped. The result is written to
// `now` only after the merge, so a failure before that leaves `now` unchanged.
constexpr char kProductProfile[] = "Product";

bool HasNotificationSettings(ISettingsStore& store) {
    tuva::vector_t<tuva::string16_t> services;
    Check(store.GetServiceNames(services));
    return std::ranges::count(services, std::u16string_view(kNotificationSettingsService)) > 0;
}

bool HasProductProfile(ost::IOstrelSettingsStore& store) {
    tuva::vector_t<tuva::string8_t> profiles;
    Check(store.GetProfileNames(profiles));
    return std::ranges::count(profiles, std::string_view(kProductProfile)) > 0;
}

NotificationSettings ReadNotificationSettings(ISettingsStore& store) {
    tuva::any_struct_t stored;
    Check(store.GetServiceSettingsByName(kNotificationSettingsService, stored));
    return std::move(tuva::Cast<NotificationSettings>(stored));
}

void MergeNotificationEntry(NotificationSettings& settings, std::uint32_t id, bool tray, bool sound) {
    NotificationSettingEntry* const entry = FindEntry(settings, id);
    if (!entry) return;
    entry->trayEnabled = tray;
    entry->soundEnabled = sound;
}

// Only the two general switches and each entry's tray and sound switches are carried over; the
// parameter and the other channels keep the new defaults.
void MergeNotificationSettings(NotificationSettings& settings, const NotificationSettings& old) {
    settings.notificationsEnabled = old.notificationsEnabled;
    settings.soundEnabled = old.soundEnabled;
    for (const NotificationSettingEntry& entry : old.entries)
        MergeNotificationEntry(settings, entry.id, entry.trayEnabled, entry.soundEnabled);
}

void MergeChildren(NotificationSettings& settings, const ost::NotificationNode& parent) {
    for (const ost::NotificationNode& node : parent.children) {
        MergeChildren(settings, node);
        // The ID is put together from two parts: highId 2 and lowId 5 give 2 << 16 | 5 = 0x20005.
        // The children are merged first, so if a node has the same ID as one below it, the upper
        // node's flags win.
        MergeNotificationEntry(settings, node.highId << 16 | node.lowId, node.flagA != 0, node.flagC != 0);
    }
}

void ConvertOstrelNotificationSettings(NotificationSettings& settings, const ost::cBLSettingsBase& old) {
    // Both have to be nonzero: flagA 1 with notificationsSwitch 0 turns notifications off.
    settings.notificationsEnabled = old.notificationTree.flagA != 0 && old.notificationsSwitch != 0;
    settings.soundEnabled = old.notificationTree.flagC != 0;
    // The root supplies only the general switches above; the entries start with its children.
    MergeChildren(settings, old.notificationTree);
}

class NotificationSettingsUpgrader final : public tuva::Implements<tuva::ISettingsUpgrader> {
public:
    static constexpr tuva::ClassId kClassId = kNotificationSettingsUpgraderClass;

    explicit NotificationSettingsUpgrader(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::MakeComponentTracer(locator, "NotificationSettingsUpgrader")) {}

    result_t Upgrade(ISettingsStore*, ISettingsStore* old, ISettingsStore* newDefaults,
                     ISettingsStore* now) override {
        if (!old || !newDefaults || !now) return tuva::eInvalidArgument;
        return tuva::Guarded(
            tracer_.get(), [&] { return CarryOver(*old, *newDefaults, *now); },
            "bl::NotificationSettingsUpgrader::Upgrade failed: ");
    }

private:
    result_t CarryOver(ISettingsStore& old, ISettingsStore& newDefaults, ISettingsStore& now) const {
        tuva::InterfacePtr<ost::IOstrelSettingsStore> profiles;
        // Profiles are read through this interface, so an old store without it fails the upgrade,
        // even if it has service settings.
        if (Failed(old.QueryInterface(ost::IOstrelSettingsStore::kIid, profiles.PutVoid())))
            throw tuva::BadQueryInterfaceException(ost::IOstrelSettingsStore::kIid);
        const bool hadService = HasNotificationSettings(old);
        const bool hadProfile = HasProductProfile(*profiles);
        // Without defaults there is no list of entries to merge into, so this is an error and not
        // an empty result.
        Check(HasNotificationSettings(newDefaults));
        NotificationSettings settings = ReadNotificationSettings(newDefaults);

        // The service settings win if both exist; the profile is then not read.
        if (hadService) {
            TUVA_TRACE(tracer_.get(), 700) << "Upgrade from previous TUVA version";
            MergeNotificationSettings(settings, ReadNotificationSettings(old));
        } else if (hadProfile) {
            TUVA_TRACE(tracer_.get(), 700) << "Upgrade from Ostrel to TUVA";
            ost::SerializablePtr profile;
            Check(profiles->GetProfileSettings(kProductProfile, profile));
            const auto* const product = profile.As<ost::cBLSettingsBase>();
            Check(product != nullptr);
            ConvertOstrelNotificationSettings(settings, *product);
        } else {
            // There is nothing to carry over: `now` isn't written, and the setup program's sound
            // choice stays for the notification settings service to apply.
            return tuva::sOk;
        }
        ResetEnableSounds();
        return now.SetServiceSettingsByName(kNotificationSettingsService,
                                            {&settings, &tuva::DescriptorOf<NotificationSettings>()});
    }

    // The user's old settings take precedence over the setup program's.
    void ResetEnableSounds() const {
        tuva::InterfacePtr<IBlPersistentStorage> storage;
        // Without the storage the upgrade goes on, since the merged settings can still be written.
        if (Succeeded(TUVA_TRY(tracer_.get(), tuva::GetInterfaceNoThrow(*locator_, storage))))
            EnableSounds(*storage).Take();
    }

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kNotificationSettingsUpgrader = ServiceObject::Of<NotificationSettingsUpgrader>();

}  // namespace bl::notifications
