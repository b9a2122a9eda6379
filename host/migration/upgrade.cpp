/*
 * Carries an older installation's data over into a freshly installed one while the host starts.
 * PrepareUpgrade does nothing unless an upgrade is pending; otherwise it installs anew and queues
 * Upgrade to run before the logics. That step hands views of the old and new data to the storage
 * and settings upgraders, puts the rest into a temporary settings file for the product's upgrader,
 * and flushes the result. Only then is the upgrade marked as ended, so a failure to save throws
 * and the next start repeats it.
 */
#include "upgrade.h"

#include "bl/agreements/manager_settings.h"
#include "bl/core/init_mode.h"
#include "bl/core/storage_classes.h"
#include "bl/migration/disk_space_settings.h"
#include "bl/migration/product_settings_upgrader.h"
#include "bl/network/proxy.h"
#include "bl/notifications/notification_settings.h"
#include "bl/partner/bundle_storage.h"
#include "bl/product/system_user_id.h"
#include "bl/vpn_features/product_settings.h"
#include "host/flags/flag_table.h"
#include "host/framework/files.h"
#include "host/process/before_logics.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/support/trace_levels.h"
#include "ostrel/records/bl_settings.h"
#include "persistent_data.h"
#include "settings_importer.h"
#include "tuva/hex.h"
#include "tuva/host/trace_control.h"
#include "tuva/scope_end.h"
#include "tuva/windows/filesystem.h"
#include "upgrade_views.h"
#include "winapi/machine/notices.h"

namespace host::migration {
namespace {

using namespace bl::upgrade;
using namespace licensing::agreements;
using namespace product_platform;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::ClassId;
using tuva::result_t;

// One step of the upgrade: the class of the object that does it, and the words that name it in the
// notice.
struct Upgrader {
    ClassId clsid;
    const char* words;
    ClassId subject = {};  // area or service, which the settings file omits
};

// Run in this order, ahead of the settings. MakeSettingsFile reads the subjects too, so that an
// area with its own upgrader isn't also carried over by the file.
constexpr Upgrader kStorageUpgraders[] = {
    {kPersistentStorageUpgraderClass, "the stored values", kPersistentStorageClass},
    {kBundleInfoUpgraderClass, "the bundle", kBundleStorageClass},
    {kSystemUserIdUpgraderClass, "the user numbers"},
};
constexpr Upgrader kSettingsUpgraders[] = {
    {vesp::kVpnSettingsUpgraderClass, "the VPN settings", vesp::ProductSettingsClsid},
    {kProxySettingsUpgraderClass, "the proxy settings", kProxySettingsProviderClass},
    {kAgreementsSettingsUpgraderClass, "the agreements' settings", kAgreementsManagerClass},
    {kNotificationSettingsUpgraderClass, "the notification settings", kNotificationSettingsClass},
    {kDiskSpaceSettingsUpgraderClass, "the disk space settings", kDiskSpaceNotificationLogic},
};
// Not in the tables because it is called differently: it gets the settings file instead of the
// views, and runs last.
constexpr Upgrader kProductUpgrader{kProductSettingsUpgraderClass, "the product's settings"};

// Throws if data can't be stored, so that the next start tries again. Ignores errors in the old data, which
// would make every start fail.
void RequireStored(result_t result) {
    // For example, eSettingsAreTooOld passes and the start goes on, whereas a full disk ends it.
    if (IsFailureToStore(result)) Require(result, "the upgraded data can't be saved");
}

// Creates the upgrader through the locator and calls the given method on it; a failed creation is
// reported just like a failed upgrade. The arguments have their own parameter pack, so they may
// differ from the method's parameter types as long as they convert. Interface pointers are passed
// raw, so the caller must keep their owners alive.
template <class I, class... Parameters, class... Arguments>
void Call(Host& host, const Upgrader& upgrader, result_t (I::*upgrade)(Parameters...),
          Arguments... arguments) {
    tuva::InterfacePtr<I> object;
    result_t result = GetInterfaceNoThrow(*host.locator, object, Code(upgrader.clsid));
    if (Succeeded(result)) result = (object.get()->*upgrade)(arguments...);
    winapi::Notice(std::string("Upgrade of ") + upgrader.words + " (" +
                       std::string(tuva::FormatHex32(Code(upgrader.clsid))) +
                       "): " + (Succeeded(result) ? "done" : "failed: " + DescribeFailure(result)) + ".",
                   Succeeded(result) ? winapi::NoticeKind::News : winapi::NoticeKind::Complaint);
    // Comes after the notice, so that the user sees which upgrader failed even if this throws.
    RequireStored(result);
}

// Reads the whole profile first, so that only InitMode changes. The write is deferred with
// kStoreLater; Upgrade flushes the profiles at its end.
void EnterInitMode(ost::ITaskManager& tasks) {
    ost::cBLSettings settings;
    Require(OstrelErrorToTuvaResult(tasks.GetProfileInfo("Product", settings)));
    settings.InitMode = BL_INITMODE_INIT | BL_INITMODE_UPGRADE;
    Require(OstrelErrorToTuvaResult(tasks.SetProfileInfo("Product", settings, nullptr, tasks.kStoreLater)));
}

tuva::string8_t MakeSettingsFile(Host& host, OldInstallation& old, std::string_view version) {
    ost::cProfileEx product;  // replaces lost profiles
    Require(OstrelErrorToTuvaResult(host.framework->taskManager().GetProfileInfo("Product", product)));
    SettingsFileWriter file(host, SettingsFileWriter::Reader::NextVersion, old.product.value_or(product),
                            ost::String(version));
    // These services have upgraders that get the old settings directly, so the file leaves them
    // out.
    std::vector<ClassId> upgraded;
    for (const Upgrader& upgrader : kSettingsUpgraders) upgraded.push_back(upgrader.subject);
    file.AddServices(*old.services, upgraded);
    // Component 0xABC, for instance, matches no subject in the table, so its area goes into the
    // file; the bundle's area does match and is skipped.
    for (const auto& [component, area] : old.areas)
        if (!std::ranges::count(kStorageUpgraders, component, &Upgrader::subject))
            AddArea(file, component, *area);
    AddPortalRegistration(file, host);
    return file.Finish();
}

// The owners of the flags and trace levels have already read the new area, which was empty.
void TakeOverHostArea(Host& host, tuva::IStorage& old) {
    // Reading and setting are wrapped together so that Guarded can turn an exception from either
    // into a result, which Require then reports with the common message.
    const auto setFlags = [&] {
        for (const auto& [name, value] : FlagTable::Read(old)) host.Get<FlagTable>().Set(name, value);
    };
    Require(tuva::Guarded(host.tracer.get(), setFlags), "the upgraded data can't be saved");
    const support::TraceLevels levels = support::ReadTraceLevels(old);
    const auto traces = tuva::Get<tuva::ITraceControl>(*host.locator);
    // Channels are numbered from 1, and kLastChannel is included. A channel with level 0 is left
    // as it is.
    for (std::uint32_t channel = 1; channel <= support::kLastChannel; ++channel)
        if (levels[channel] != 0 && Failed(traces->EnableChannel(channel, levels[channel])))
            winapi::Notice("The traces can't be turned on again.");  // doesn't prevent the start
}

void RunUpgraders(Host& host, std::string_view version) {
    // Declared before the views, which are built from it, so that it is destroyed after them.
    OldInstallation old(host);
    TakeOverHostArea(host, *old.hostArea);
    const UpgradeViews views(host, old);
    const tuva::string16_t file(PathIn(kDataFolder, u"upgrade.cfg"));
    // Set up before the file is written, so that a failure at any later point, even halfway
    // through the write, still leads to the deletion. A failed deletion is ignored and doesn't
    // stop the upgrade.
    const tuva::AtScopeEnd tidy([&] {  // the file contains passwords
        std::ignore = TUVA_TRY(host.tracer.get(), tuva::filesystem::DeleteFile(file));
    });
    Require(SaveFile(file, MakeSettingsFile(host, old, version)),
            "the file with the old settings can't be written");

    for (const Upgrader& upgrader : kStorageUpgraders)
        Call(host, upgrader, &tuva::IPersistentStorageUpgrader::Upgrade, views.oldData.get(),
             views.newData.get());
    for (const Upgrader& upgrader : kSettingsUpgraders)
        Call(host, upgrader, &tuva::ISettingsUpgrader::Upgrade, views.oldDefaults.get(),
             views.oldSettings.get(), views.newDefaults.get(), views.newSettings.get());
    // Set only around the product's upgrader, so that a later import by the user isn't treated as
    // part of an upgrade.
    host.Get<SettingsImporter>().SetUpgrading(true);
    Call(host, kProductUpgrader, &IProductSettingsUpgrader::Upgrade, file, ProductUpgrade, 0u);
    host.Get<SettingsImporter>().SetUpgrading(false);
    // The product's upgrader can report success although the import of stored data failed, so the
    // importer's own result is checked as well.
    RequireStored(host.Get<PersistentDataImporter>().result());  // its caller only traces failures
}

void Upgrade(Host& host, std::string_view version) {
    ost::ITaskManager& tasks = host.framework->taskManager();
    // Must come before RunUpgraders, so that the profile already shows the upgrade while they
    // work.
    EnterInitMode(tasks);
    RunUpgraders(host, version);
    // Objects created meanwhile may have cached the empty installation.
    std::ignore = host.locator->FreeUnusedServices();
    // Both flushes must succeed before EndUpgrade. If the disk is full, one of them throws, the
    // upgrade stays pending, and the next start begins again from the old data.
    Require(host.storages->Flush(), "the upgraded data can't be saved");
    Require(OstrelErrorToTuvaResult(tasks.FlushSettings()), "the upgraded profiles can't be saved");
    EndUpgrade();
}

}  // namespace

void PrepareUpgrade(Host& host) {
    const std::optional<std::string> version = PendingUpgrade();
    if (!version) return;
    RemoveUpdates();
    // Packages without an install function are skipped, and so is MakeRoomForUpgrade, which must
    // not run as part of this installation.
    InstallOver([&] {
        for (const Package* package : host.packages)
            if (package->install && package->install != MakeRoomForUpgrade) package->install();
    });
    // Only queued here. The version is copied because this function returns before the step runs;
    // the host is captured by reference and must outlive the step.
    host.Get<BeforeLogics>().steps.push_back([&host, version] { Upgrade(host, *version); });
}

// Returns a phrase that Call puts between "failed: " and a full stop, as in "failed: the settings
// are too old." A new text therefore needs a small first letter and no full stop.
std::string DescribeFailure(result_t result) {
    if (result == eSettingsAreTooOld) return "the settings are too old";
    if (result == eIncompatibleProductType) return "the settings belong to another product";
    if (result == tuva::eFileIsTooBig) return "the file is too large for a settings file";
    if (result == eBareRegistry) return "only older versions can read this kind of file";
    return PlainWords(result);
}

}  // namespace host::migration
