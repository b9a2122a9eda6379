// Saves the user's answers in a file, which a refresh of Windows moves below "Windows.old". The new
// installation finds it there.
#include "bl/migration/windows_refresh.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/product/product_information.h"
#include "tuva/host/serialization.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/system.h"

namespace bl::migration {
namespace {

using namespace product_platform;
using namespace tuva;
using agreements::kEula;
using agreements::kZeph;
using licensing::agreements::IAcceptanceFactChangedEvent;

constexpr std::uint64_t kLargestFile = 64 << 10;  // real files have a few hundred bytes
constexpr std::size_t kDriveLength = 2;           // "C:"

bool CanBeRefreshed(const system::OsVersion& os) {
    return std::pair(os.major, os.minor) >= std::pair(6u, 2u);
}

class RestoreAfterWindowsRefresh final
    : public Logic<RestoreAfterWindowsRefresh, Requires<IProductInformationProvider>,
                   Uses<IXmlStorageFactory, IStructureXmlSerializer>,
                   Serves<IRestoreAfterWindowsRefresh, IRestoreAfterWindowsRefreshItems>,
                   Listens<IAcceptanceFactChangedEvent>,
                   CreatedBy<IPostInstallEvent, IPostMigrateEvent, IPostOsUpgradeEvent>,
                   Fires<IRestoreAfterWindowsRefreshEvent>> {
public:
    static constexpr ClassId kClassId{0xB9891AA7};
    static constexpr char kName[] = "RestoreAfterWindowsRefresh";

    explicit RestoreAfterWindowsRefresh(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<IAcceptanceFactChangedEvent>();
    }

    result_t OnPostInstall(InstallReason) override { return SaveRestorableSettings(); }
    result_t OnPostMigrate() override { return SaveRestorableSettings(); }
    result_t OnPostOsUpgrade() override { return SaveRestorableSettings(); }
    result_t OnAcceptanceFactChanged(const agreements::AgreementAcceptanceFact& fact) override {
        return fact.agreementId == kZeph || fact.agreementId == kEula ? SaveRestorableSettings() : sOk;
    }

    result_t SetItems(vector_t<string16_t>&& items) override {
        items_ = std::move(items);
        return sOk;
    }

    result_t Restore() override {
        return Guarded([&] {
            system::OsVersion os;
            if (Failed(system::GetOsVersion(os)) || !CanBeRefreshed(os) || restored_) return sFalse;
            TUVA_TRACE(tracer(), 700) << "Restoring...";
            const std::optional<string16_t> path = FindOldSettings();
            if (!path) return sFalse;

            const RestorableSettings settings = ReadRestorableSettings(*path);
            if (settings.osMajorVersion == os.major && settings.osMinorVersion == os.minor)
                return RestoreOnce(settings);
            std::ignore = filesystem::DeleteFile(*path);
            return sOk;
        });
    }

private:
    IServiceLocator& locator() const { return *context().locator; }

    string8_t ProductVersion() const {
        return GetEnvironmentString(context().environment.get(), "%ProductVersion%");
    }

    string16_t SettingsPath() const {
        string16_t path = GetDataFolder(context().environment.get());
        Check(path.size() >= kDriveLength);
        filesystem::PathAppend(path, u"last_settings.xml");
        return path;
    }

    // --- Saving

    // Failures are only traced: the senders of these events can't handle them.
    result_t SaveRestorableSettings() {
        std::ignore = Guarded([&] {
            // Also held while reading the answers, so that older ones never replace newer ones.
            std::scoped_lock lock(savingLock_);
            RestorableSettings settings;
            settings.useZeph = agreements::IsNamedAgreementAccepted(locator(), kZeph);
            if (agreements::IsEulaAccepted(locator())) settings.versionOfAcceptedEula = ProductVersion();
            system::OsVersion os;
            Check(system::GetOsVersion(os));
            settings.osMajorVersion = os.major;
            settings.osMinorVersion = os.minor;
            WriteRestorableSettings(settings);
            TUVA_TRACE(tracer(), 700) << "Restorable settings have been saved.";
        });
        return sOk;
    }

    // Replaces the file completely or not at all, without reading the old one.
    void WriteRestorableSettings(const RestorableSettings& settings) {
        const string16_t path = SettingsPath(), fresh = path + u".new";
        try {
            WriteNewFile(fresh, settings);
            if (!winapi::MoveFileExW(fresh.c_str(), path.c_str(), winapi::MOVEFILE_REPLACE_EXISTING))
                throw CheckResultFailedException(windows::ResultCodeFromLastError());
        } catch (...) {
            std::ignore = filesystem::DeleteFile(fresh);
            throw;
        }
    }

    void WriteNewFile(std::u16string_view path, const RestorableSettings& settings) {
        using namespace filesystem;
        InterfacePtr<IIO> file;
        Check(File::Open(path, kRead | kWrite, Disposition::CreateAlways, file));
        InterfacePtr<IStorage> document;
        Check(Get<IXmlStorageFactory>().CreateXmlStorageFromIO(file.get(), false, document));
        Check(Get<IStructureXmlSerializer>().Serialize({&settings, &DescriptorOf<RestorableSettings>()},
                                                       document.get()));
        Check(document->Flush());
    }

    // --- Restoring

    // Returns `std::nullopt` if there is no old Windows.
    std::optional<string16_t> FindOldSettings() const {
        string16_t old;
        Check(filesystem::GetWindowsDirectory(old));
        old += u".old";
        if (filesystem::IsExists(old) != sOk) {
            TUVA_TRACE(tracer(), 700) << "Old settings are not found";
            return std::nullopt;
        }
        TUVA_TRACE(tracer(), 700) << "Windows old path = " << old;
        const string16_t current = SettingsPath();
        TUVA_TRACE(tracer(), 700) << "Storage path = " << current;
        return old.append(current, kDriveLength);
    }

    RestorableSettings ReadRestorableSettings(std::u16string_view path) {
        std::uint64_t size = 0;
        Check(filesystem::GetFileSize(path, size));
        if (size > kLargestFile) throw CheckResultFailedException(eFileIsTooBig);
        InterfacePtr<IStorage> document;
        Check(Get<IXmlStorageFactory>().CreateXmlStorageFromFile(path, true, document));

        // The serializer leaves missing fields at their defaults, which would look like the user's answers.
        any_struct_t settings(DescriptorOf<RestorableSettings>());
        for (const SerObjFieldInfo& field : settings.descriptor()->fields)
            if (variant_t value; Failed(document->GetValue(field.name, value)))
                throw CheckResultFailedException(eInvalidArgument) << "The old settings lack " << field.name;
        Check(Get<IStructureXmlSerializer>().Deserialize(settings, document.get()));
        return std::move(Cast<RestorableSettings>(settings));
    }

    // Every boot requests a restore, and the old file stays. So store `restored_` first: if that failed
    // afterwards, the next restore would overwrite newer answers.
    result_t RestoreOnce(const RestorableSettings& settings) {
        const result_t result = Guarded([&] {
            Check(restored_.Set(true));
            if (!items_.empty()) RestoreItems();
            RestoreEulaState(settings);
            return RestoreZephState(settings);
        });
        if (Failed(result)) restored_ = false;
        return result;
    }

    void RestoreItems() {
        const auto control = tuva::Get<INumberedValueStore>(locator()).As<ISecureStorageControl>();
        if (!control) throw BadQueryInterfaceException(ISecureStorageControl::kIid);
        const result_t result =
            control->RestoreItems(items_, Get<IProductInformationProvider>().UseUnifiedAppId());
        if (result != sOk) throw CheckResultFailedException(result);
        Fire(&IRestoreAfterWindowsRefreshEvent::OnRestoreAfterWindowsRefresh);
    }

    void RestoreEulaState(const RestorableSettings& settings) {
        const string8_t version = ProductVersion();
        if (version.empty() || version != settings.versionOfAcceptedEula) {
            TUVA_TRACE(tracer(), 700) << "eula state has not been found for current version.";
            return;
        }
        std::ignore = agreements::SetEulaAccepted(locator());
        TUVA_TRACE(tracer(), 700) << "eula state has been restored.";
    }

    result_t RestoreZephState(const RestorableSettings& settings) {
        const result_t result = tuva::Get<agreements::IAgreementsService>(locator())->SetAgreementAccepted(
            kZeph, settings.useZeph);
        if (Failed(result))
            return TraceFailure(tracer(), result, "SetZephAccepted(GetServiceLocator(), settings.useZeph)");
        TUVA_TRACE(tracer(), 700) << "zeph state has been restored.";
        return sOk;
    }

    PersistentParam<bool> restored_{*this, "Restored"};  // deleted by the next refresh
    vector_t<string16_t> items_;
    std::mutex savingLock_;
};

}  // namespace

extern const LogicRegistryRecord kRestoreAfterWindowsRefresh =
    LogicRegistryRecord::Of<RestoreAfterWindowsRefresh>();

}  // namespace bl::migration
