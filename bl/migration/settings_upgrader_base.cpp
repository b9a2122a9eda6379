/*
 * Applies a settings file to the installed product in fixed phases: read, load and check, clone
 * profiles, upgrade the profiles, apply the result. Upgrade drives the phases and hands the same
 * OldSettings, filled by Load, to the later ones. UpgradeProfiles works on a copy of the live
 * "Product" profile, and Apply writes that copy back near its end. Failures travel as exceptions
 * to Upgrade, which removes the clones and returns a result code, while a refusal by Load is
 * returned directly, before there are clones. Derived classes hook in through the version
 * dependent and version independent steps.
 */
#include "settings_upgrader_base.h"

#include "bl/core/named_tracer.h"
#include "bl/core/product_info.h"
#include "bl/migration/parental_control.h"
#include "bl/migration/settings_dump.h"
#include "bl/migration/settings_file.h"
#include "tuva/expect.h"
#include "tuva/host/settings_control.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/token.h"

namespace bl::upgrade {
namespace {

using namespace tuva;
using ost::cProfileEx;
using trace::WriteHex32;

constexpr std::uint32_t kOldestVersion = 18;
constexpr std::uint32_t kLargestFile = 256 << 20;     // limit of the XML storage
constexpr std::uint32_t kLargestUsersFile = 4 << 20;  // may come from a stranger; real files have 0.3 MB

// The limit follows the mode: 4 MB for an import, 256 MB for a product upgrade. The handler covers
// the whole body and reports a failed check as a file that is too big.
vector_t<std::uint8_t> ReadSettingsFile(std::u16string_view filename, ImportMode mode) try {
    vector_t<std::uint8_t> content;
    const std::uint32_t largest = mode == SettingsImport ? kLargestUsersFile : kLargestFile;
    Check(filesystem::LoadFileContents(filename, content, largest + 1));
    return content;
} catch (const CheckFailedException&) {
    throw CheckResultFailedException(eFileIsTooBig);
}

// A failed dump must not end the migration.
template <class MakeText>
void TraceDump(ITracer* tracer, MakeText text) {
    // The text is built inside the guard, so an exception from the dump functions is traced here
    // and goes no further.
    std::ignore = Guarded(tracer, [&] { TUVA_TRACE(tracer, 700) << text(); }, "Failed to dump settings: ");
}

}  // namespace

// Members are initialized in the order of their declaration, not of this list. `tracer_` is taken
// from `*locator_`, so it must stay declared after `locator_`.
SettingsUpgraderBase::SettingsUpgraderBase(IServiceLocator& locator, ost::ITaskManager& tasks)
    : locator_(vesp::CreateNamedTracerLocator(locator, "UPGR")),
      tasks_(tasks),
      tracer_(Get<ITracer>(*locator_)) {}

result_t SettingsUpgraderBase::Upgrade(std::u16string_view filename, ImportMode importMode,
                                       std::uint32_t importFlags) {
    if (!TUVA_EXPECT(tracer(), importMode == ProductUpgrade || importMode == SettingsImport) ||
        !TUVA_EXPECT(tracer(), !filename.empty()))
        return eInvalidArgument;
    TUVA_TRACE(tracer(), 700) << "Phase: initialization, upgrade mode is "
                              << (importMode == ProductUpgrade ? "Upgrade" : "Import")
                              << "; ImportFlags: " << WriteHex32{importFlags};
    TUVA_TRACE(tracer(), 700) << "Phase: Start loading config from file " << filename;

    const Request request{filename, importMode, importFlags};
    // Both objects live outside the try block because the handlers still need them: the rollback
    // reads `clones` and has to run while the thread acts as the service.
    std::optional<windows::RevertToSelfScope> asService;  // needed until the clones are removed
    ProfileCloneList clones;
    try {
        // The file is read before the thread reverts to the service's own identity, so a caller
        // that is being impersonated must itself have access to the file.
        const vector_t<std::uint8_t> file = ReadSettingsFile(filename, importMode);
        asService.emplace();
        OldSettings old;
        // A refusal leaves before any profile is cloned, so this return needs no rollback.
        if (const result_t refusal = Load(file, request, old); Failed(refusal)) return refusal;
        PrepareProfileClones(tracer(), tasks_, *old.tree, clones);
        cProfileEx product = UpgradeProfiles(request, old);
        Apply(request, old, product);
        // The hook runs inside the try block, so an exception from a derived class still removes
        // the clones and fails the run.
        OnUpgradeFinished();
    } catch (const UpgradeException& failure) {
        RollbackProfileClones(tracer(), tasks_, clones);
        TUVA_TRACE(tracer(), 300) << "Phase: Upgrade failed. Description: " << failure.GetDescription()
                                  << ", error: " << Signed(failure.error());
        return ost_tuva::OstrelErrorToTuvaResult(failure.error());
    } catch (...) {
        RollbackProfileClones(tracer(), tasks_, clones);
        return handle_current_exception(tracer(), "Phase: Upgrade failed: ");
    }
    TUVA_TRACE(tracer(), 700) << "Phase: Upgrade succeeded";
    return sOk;
}

bool SettingsUpgraderBase::IsProductTypeCompatible(std::u16string_view oldProductType) const {
    return oldProductType == product_info::GetProductInfo().GetProductType();
}

// Returns the reason if these settings can't be used.
result_t SettingsUpgraderBase::Load(std::span<const std::uint8_t> settingsBlob, const Request& request,
                                    OldSettings& old) {
    if (!TUVA_EXPECT(tracer(), tuva_settings_operations::IsTuvaSettingsBlob(settingsBlob)))
        return eBareRegistry;
    vector_t<std::uint8_t> registry;
    Check(tuva_settings_operations::LoadOstrelSettings(*locator_, settingsBlob, registry));
    Check(tuva_settings_operations::LoadTuvaSettings(*locator_, settingsBlob, old.tuvaSettings,
                                                     old.persistentData, request.mode == SettingsImport));

    TUVA_TRACE(tracer(), 700) << "Phase: Loading ostrel settings";
    ThrowIfFailed(CreateRegContext(*locator_, registry, old.tree));
    old.productType = GetOldProductType(tracer(), *old.tree);
    TraceDump(tracer(), [&] { return DumpRegistryBytes(registry); });
    std::ignore = old.tree->GetVersionCode(old.versionCode);  // without a version, they count as too old
    TUVA_TRACE(tracer(), 700) << "Phase: Loaded config from file [" << request.filename
                              << "], config version: " << old.versionCode
                              << " productType: " << old.productType;

    if (old.versionCode < kOldestVersion) {
        TUVA_TRACE(tracer(), 700) << "Phase: Settins are too old. Ignore settings";
        return eSettingsAreTooOld;
    }
    // Settings without a product type pass this check. The version is tested first, so settings
    // that are both too old and of another product are reported as too old.
    if (!old.productType.empty() && !IsProductTypeCompatible(old.productType)) {
        TUVA_TRACE(tracer(), 700) << "Phase: Product type is incompatible. Ignore settings";
        return eIncompatibleProductType;
    }
    return sOk;
}

// Returns a copy of the live profiles that contains the old settings.
cProfileEx SettingsUpgraderBase::UpgradeProfiles(const Request& request, const OldSettings& old) {
    cProfileEx product;
    ThrowIfFailed(tasks_.GetProfileInfo("Product", product));
    // Saved before the upgrade, because the context created below writes into `product`. An import
    // needs the original values at the end.
    ost::cCfg own = product.cfg;
    Dump(product, "Current ostrel settings");
    for (const char16_t* profile : {u"WebToolBar", u"ParCtl"})
        ThrowIfFailed(ImportOldUserNames(*locator_, profile, *old.tree, product));
    ThrowIfFailed(CreateUnchangedObjectsPlaceholders(*locator_, *old.tree, product));
    Tree current;
    // `current` is a view of `product`: what the version rules write to the tree shows up in the
    // record, which is why the code below reads `product` again.
    ThrowIfFailed(CreateProfileContext(*locator_, current, &product));

    TUVA_TRACE(tracer(), 700) << "Phase: starting version dependent upgrade";
    UpgradeVersionDependent(old.tree, current);
    TUVA_TRACE(tracer(), 700) << "Phase: version dependent upgrade completed";
    Dump(product, "Version dependent upgraded ostrel settings");
    // Load refuses versions below 18, so this applies to version 18 alone.
    if (old.versionCode < 19) UpgradeParCtlUrlCategories(*locator_, product);
    if (request.mode == SettingsImport) {  // a user's file must not set the schedule or the run-as account
        // Only the enabled state and the settings are taken from the upgraded record. The rest of
        // `cfg` comes from the copy saved above, so the settings must be moved out before `cfg` is
        // overwritten.
        own.enabled = product.cfg.enabled;
        own.settings = std::move(product.cfg.settings);
        product.cfg = std::move(own);
    }
    return product;
}

void SettingsUpgraderBase::Apply(const Request& request, const OldSettings& old, cProfileEx& product) {
    const std::uint32_t version = old.versionCode;
    // Changes the old storage in place, so it must come before the exporter, which passes the same
    // storage to the importer.
    if (version < 20) SwitchOffAntiBannerAutostart(tracer(), *old.tuvaSettings);
    TUVA_TRACE(tracer(), 700) << "Phase: starting import settings with AI PDK";
    const auto productConfig = OstrelSettingsExporter(old);

    TUVA_TRACE(tracer(), 700) << "Phase: starting version independent upgrade";
    UpgradeVersionIndependent(product, productConfig.get(), request, old);
    TUVA_TRACE(tracer(), 700) << "Phase: version independent upgrade completed";
    Dump(product, "Version independent upgraded ostrel settings");
    // The scope is used twice below: whole for the imported configuration, and through its list of
    // upgraded profiles when the profile configs are written.
    const ImportScope scope =
        BuildEntitiesToSkip(tracer(), *old.tree, version, request.flags, old.productType);

    // An import by the user leaves the persistent storage of this installation as it is.
    if (request.mode == ProductUpgrade) {
        TUVA_TRACE(tracer(), 700) << "Phase: starting application of persistent storage";
        PersistentDataExporter(old.persistentData.get());
        TUVA_TRACE(tracer(), 700) << "Phase: persistent storage applied";
    }
    if (productConfig) {
        // Covers 18 to 211 and 21014 to 21019. Versions 212 to 219, 21013, and 21020 onwards are
        // left out.
        if (version <= 211 || (version >= 21014 && version <= 21019))
            TransferTrustedUrls(tracer(), product, *productConfig);
        if (version < 214) FixExclusionPaths(tracer(), *productConfig);
    }

    TUVA_TRACE(tracer(), 700) << "Phase: set legacy schedule settings";
    ApplyScheduleSettings(*locator_, tasks_, product);
    TUVA_TRACE(tracer(), 700) << "Phase: legacy schedule settings applied";
    if (productConfig) {
        TUVA_TRACE(tracer(), 700) << "Phase: start applying settings with AI PDK";
        ApplyImportedConfiguration(*locator_, tasks_, *productConfig, request.mode, scope);
        TUVA_TRACE(tracer(), 700) << "Phase: applying settings with AI completed";
    }

    TUVA_TRACE(tracer(), 700) << "Phase: start setting profiles config";
    Dump(product, "Final ostrel settings");
    ApplyProfileConfigs(*locator_, tasks_, product, scope.upgradedOstrelProfiles);
    if (version < 21024) SetUpdaterRunAs(tracer(), tasks_, product);
}

// Returns null if the host can't read the settings. Then only the profiles and the stored data are upgraded.
InterfacePtr<IProductConfig> SettingsUpgraderBase::OstrelSettingsExporter(const OldSettings& old) {
    ost::RegistryKey registry;
    // ExportSelected works on the node chosen by SelectNode, so the two calls belong together in
    // this order.
    ThrowIfFailed(old.tree->SelectNode(u"Product"));
    ThrowIfFailed(old.tree->ExportSelected(registry));
    InterfacePtr<IOstrelSettingsImporter> importer;
    // A missing importer ends the run with an exception. A failed import below does not: it yields
    // null, and Apply skips the steps that need a configuration.
    Check(GetInterfaceNoThrow(*locator_, importer));

    TUVA_TRACE(tracer(), 700) << "Phase: OstrelSettingsExporter start";
    InterfacePtr<IProductConfig> productConfig;
    const result_t result = importer->Import(registry, old.tuvaSettings.get(), productConfig);
    TUVA_TRACE(tracer(), 700) << "Phase: OstrelSettingsExporter finished, result = "
                              << WriteHex32{Code(result)};
    return Failed(result) ? nullptr : productConfig;
}

void SettingsUpgraderBase::PersistentDataExporter(IStorage* persistentData) {
    if (!persistentData) return;
    TUVA_TRACE(tracer(), 700) << "Phase: PersistentDataExporter start";
    InterfacePtr<IPersistentDataImporter> importer;
    Check(GetInterfaceNoThrow(*locator_, importer));
    // The result is only traced. A failure to import the stored data does not stop the upgrade.
    const result_t result = importer->Import(persistentData);
    TUVA_TRACE(tracer(), 700) << "Phase: PersistentDataExporter finished, result = "
                              << WriteHex32{Code(result)};
}

void SettingsUpgraderBase::Dump(const cProfileEx& product, std::string_view title) const {
    TraceDump(tracer(), [&] { return DumpProfileRecord(product, title); });
}

}  // namespace bl::upgrade
