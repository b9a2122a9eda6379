// After each completed updater run, installs the signed patches that are newer than the newest installed one,
// unless an earlier installation is still running. Postpones reboots while the updater or an installation
// runs.
#include "bl/patches/msp_watcher.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/task_saving.h"
#include "patch_folder.h"
#include "tuva/host/installer_services.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "winapi/processes.h"
#include "winapi/shell.h"

namespace bl::patches {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;
using tuva::trace::WriteHex32;
using Status = PatchInstallationStatus;
using Subscribers = tuva::EventSource<IMspWatcherEventsSubscription>;

constexpr std::uint32_t kLogMode = 0x1FDF, kLogAttributes = 1;

Status StatusAfter(std::uint32_t installerError) {
    switch (installerError) {
        case winapi::ERROR_SUCCESS:
            return Status::Installed;
        case winapi::ERROR_SUCCESS_REBOOT_REQUIRED:
            return Status::RebootRequired;
        case winapi::ERROR_SUCCESS_RESTART_REQUIRED:
            return Status::RestartRequired;
        default:
            return Status::Failed;
    }
}

// "C:\Windows\Temp\vesp.21.26.1.404A_00.05_09.30_1004.apply_patches.name.log"; months start at 00.
string16_t GetLogPath(const string16_t& product, std::u16string_view packagePath) {
    string16_t folder = tuva::filesystem::GetFolderPath(winapi::CSIDL_WINDOWS);
    tuva::filesystem::PathAppend(folder, u"Temp");
    tuva::filesystem::EnsureTrailingSeparator(folder);
    const auto two = [](int number) { return tuva::ToString16(number, {.width = 2, .fill = '0'}); };
    const winapi::SYSTEMTIME now = tuva::datetime::ToSystemTime(tuva::DateTime::Now());
    const std::u16string_view file = tuva::filesystem::GetFileName(packagePath);
    return folder + product + u"_" + two(now.wMonth - 1) + u"." + two(now.wDay) + u"_" + two(now.wHour) +
           u"." + two(now.wMinute) + u"_" + tuva::ToString16(winapi::GetCurrentProcessId()) +
           u".apply_patches." + string16_t(file.substr(0, file.rfind(u'.'))) + u".log";
}

// A requested or active run. The run's task owns this object, so a refused or dropped task also ends the run.
// The object may outlive the logic.
class PendingRun {
public:
    using Flag = std::shared_ptr<std::atomic<bool>>;

    PendingRun(Flag pending, IRebootManager& reboots) : pending_(std::move(pending)), reboots_(&reboots) {
        reboots.PostponeReboot(true);
    }
    PendingRun(const PendingRun&) = delete;
    ~PendingRun() { End(); }

    void AllowReboot() {
        if (const auto reboots = std::exchange(reboots_, {})) reboots->PostponeReboot(false);
    }
    void End() {
        AllowReboot();
        if (const Flag pending = std::exchange(pending_, {})) *pending = false;
    }

private:
    Flag pending_;
    InterfacePtr<IRebootManager> reboots_;
};

struct UnlockAtEnd {
    ~UnlockAtEnd() {
        if (lock) std::ignore = lock->Unlock();
    }
    InterfacePtr<installer::IHeldInstallerLock> lock;
};

class MspWatcher final
    : public Logic<MspWatcher, Requires<IMsiApi, IShutdownBlocker, IProductHotfix, IRebootManager>,
                   Uses<installer::IInstallerAvailability>, Publishes<IMspWatcher, Subscribers>,
                   CreatedBy<ITaskStateChangedEvent, ITaskFinishedOrBasesUpdatedEvent, IStartupEvent>,
                   Fires<IPatchInstallationEvents, IPatchInstallStartEvent, IPatchInstallResultEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x760D4E11};
    static constexpr char kName[] = "MspWatcher";
    using Logic::Logic;

    result_t GetPatchInstallationStatus(Status& status) override {
        status = status_;
        return tuva::sOk;
    }

    result_t OnStartup(bool firstStartInSession) override {
        std::scoped_lock lock(status_);
        const Status status = status_;
        if (status == Status::Installed) status_ = Status::Nothing;
        if (status == Status::RestartRequired || (status == Status::RebootRequired && firstStartInSession))
            status_ = Status::Installed;
        return tuva::sOk;
    }

    result_t OnTaskStateChanged(const ost::cProfileBase& task) override {
        return Guarded([&] {
            if (task.type != u"updater" || task.state != ost::TaskState::Running) return;
            status_ = Status::Nothing;
            IRebootManager& reboots = Get<IRebootManager>();
            if (!rebootPostponedForUpdater_.exchange(true)) reboots.PostponeReboot(true);
        });
    }

    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) override {
        return Guarded([&] {
            if (task.type != u"updater") return;
            if (task.state == ost::TaskState::Completed) RequestRun(static_cast<std::uint32_t>(task.taskId));
            if (rebootPostponedForUpdater_.exchange(false)) Get<IRebootManager>().PostponeReboot(false);
        });
    }

private:
    std::vector<PatchFamilyEntry> LoadFamilies() {
        std::vector<PatchFamilyEntry> families;
        const string16_t names = PersistentParam<string16_t>(*this, "PatchFamilies");
        for (const std::u16string_view name : tuva::text::Split(names, u";")) {
            if (name.empty()) break;
            const PersistentParam<string16_t> stored(*this, tuva::text::Utf16ToUtf8(name).c_str());
            const string16_t value =
                tuva::GetEnvironmentStringImpl(context().environment.get(), stored.Get());
            auto parts = tuva::text::Split(value, u";");
            parts.resize(3);
            if (!parts[1].empty())
                families.push_back(
                    {string16_t(name), string16_t(parts[0]), string16_t(parts[2]), string16_t(parts[1])});
        }
        return families;
    }

    // --- Runs

    void RequestRun(std::uint32_t taskId) {
        IRebootManager& reboots = Get<IRebootManager>();
        if (runPending_->exchange(true)) return;
        PushTask([this, taskId, run = std::make_shared<PendingRun>(runPending_, reboots)] {
            firstFailureInstallerError_ = 0;
            const bool whole = Succeeded(Guarded([&] { RunFamilies(taskId); }));
            run->AllowReboot();
            const bool good = whole && msi_.IsSuccessCode(firstFailureInstallerError_);
            Subscribers::Fire(&IMspWatcherEvents::OnPatchesInstalled,
                              good ? tuva::sOk : tuva::eUnspecifiedError);
            run->End();
        });
    }

    void RunFamilies(std::uint32_t taskId) {
        if (auto* const installer = Find<installer::IInstallerAvailability>();
            installer && !installer->IsAvailable()) {
            TUVA_TRACE(tracer(), 700) << "Installer is locked by running AD!";
            return;
        }
        UnlockAtEnd held;
        const result_t locked = installerLock_ ? installerLock_->AcquireLock(held.lock) : tuva::sOk;
        if (locked == tuva::eOperationTimeout) {
            TUVA_TRACE(tracer(), 700)
                << "Installer is locked by patch management component! Going to scan for msp next time.";
            return;
        }
        if (Failed(locked))
            throw tuva::CheckResultFailedException(locked)
                << "Failed to acquire installer lock: 0x" << tuva::ToString(Code(locked), {.base = 16});
        for (const PatchFamilyEntry& family : families_) RunFamily(family, taskId);
    }

    void RunFamily(const PatchFamilyEntry& family, std::uint32_t taskId) {
        FoundPatches found = ScanPatchFolder(msi_, family, tracer());
        if (found.patches.empty()) {
            TUVA_TRACE(tracer(), 700) << "No msp files found";
            return;
        }
        CheckStop();
        KeepPending(found.patches);
        if (found.patches.empty()) {
            TUVA_TRACE(tracer(), 700) << "No pending patches found";
            return;
        }
        CheckStop();
        Fire(&IPatchInstallationEvents::OnPatchInstallationStarted,
             static_cast<std::uint32_t>(found.patches.size()));
        const std::uint32_t installed = InstallAll(family, found, taskId);
        CheckStop();
        Fire(&IPatchInstallationEvents::OnPatchInstallationFinished, installed);
    }

    void CheckStop() const {
        if (IsStopping()) throw tuva::Exception(u"The proccess is stopping.");
    }

    // --- Selecting patches

    void KeepPending(std::vector<MspPatch>& patches) {
        RemoveExcluded(patches, excludePatches_.Get(), tracer());
        const auto newest = std::find_if(patches.rbegin(), patches.rend(), std::mem_fn(&MspPatch::installed));
        patches.erase(patches.begin(), newest.base());
        if (patches.empty()) return;

        const auto verifier = tuva::Get<installer::IFileSignatureVerifier>(*context().locator);
        std::erase_if(patches, [&](const MspPatch& patch) {
            const bool good = IsWellSigned(*verifier, patch.packagePath);
            CheckStop();
            return !good;
        });
    }

    bool IsWellSigned(installer::IFileSignatureVerifier& verifier, const string16_t& path) const {
        installer::SignatureResult found;
        const result_t result = TUVA_TRY(tracer(), verifier.VerifySignatureByFilename(path, {}, found));
        if (Failed(result)) return false;
        TUVA_TRACE(tracer(), 700) << "Verified signature for " << path;
        if (result != tuva::sFalse) return result == tuva::sOk;
        if (found.flags & found.kSignedButUntrusted)
            TUVA_TRACE(tracer(), 300) << "Package " << path << " is signed but untrusted!";
        if (found.flags & found.kNoTrustedCertificate)
            TUVA_TRACE(tracer(), 300) << "Cretificate is not present or untrusted: " << found.certificate;
        return false;
    }

    // --- Installing patches

    // Stops at the first patch that fails or requires a reboot, and returns the number of patches installed
    // before.
    std::uint32_t InstallAll(const PatchFamilyEntry& family, const FoundPatches& found,
                             std::uint32_t taskId) {
        const string16_t product = DescribeProduct();
        InterfacePtr<tuva::IObject> shutdownBlock;
        std::ignore = TUVA_TRY(tracer(), Get<IShutdownBlocker>().Block(shutdownBlock, 0));

        std::uint32_t installed = 0;
        std::u16string_view last = found.lastInstalledPatchCode;
        for (const MspPatch& patch : found.patches) {
            CheckStop();
            if (!Install(family, patch, last, product, taskId)) break;
            ++installed;
            last = patch.patchCode;
        }
        status_ = StatusAfter(msi_.GetLastInstallerError());
        return installed;
    }

    bool Install(const PatchFamilyEntry& family, const MspPatch& patch, std::u16string_view last,
                 const string16_t& product, std::uint32_t taskId) {
        const string16_t& path = patch.packagePath;
        TUVA_TRACE(tracer(), 700) << "Installing patch package " << path << " " << patch.patchCode << " over "
                                  << last;
        Fire(&IPatchInstallStartEvent::OnPatchInstallStart, taskId, path, patch, last);

        const string16_t log = GetLogPath(product, path);
        if (const result_t logged = msi_.EnableLog(kLogMode, log, kLogAttributes); Failed(logged))
            TUVA_TRACE(tracer(), 300) << "Failed to enable log: error " << WriteHex32{Code(logged)};

        const result_t result = msi_.ApplyPatch(path, family.productCode, u"EXTERNAL_UI=1");
        const std::uint32_t error = msi_.GetLastInstallerError();
        TUVA_TRACE(tracer(), 700) << "Installation result: " << WriteHex32{Code(result)} << "(msi:" << error
                                  << ")";
        Fire(&IPatchInstallResultEvent::OnPatchInstallResult, taskId, path, patch, last, result, error);
        if (Failed(result) && msi_.IsSuccessCode(firstFailureInstallerError_))
            firstFailureInstallerError_ = error;
        return Succeeded(result);
    }

    // Returns a string such as "vesp.21.26.1.404A".
    string16_t DescribeProduct() {
        string16_t hotfix;
        tuva::Check(Get<IProductHotfix>().GetLastHotfixName(hotfix));
        tuva::IEnvironment* const environment = context().environment.get();
        return tuva::GetEnvironmentString(environment, u"%ProductType%") + u"." +
               tuva::GetEnvironmentString(environment, u"%ProductVersion%") + hotfix;
    }

    const PendingRun::Flag runPending_ = std::make_shared<std::atomic<bool>>(false);
    std::uint32_t firstFailureInstallerError_ = 0;  // used only by the active run
    std::atomic<bool> rebootPostponedForUpdater_ = false;

    PersistentParam<Status> status_{*this, {"", "PatchInstallationStatus"}};
    PersistentParam<string16_t> excludePatches_{*this, {"", "ExcludePatches"}};
    IMsiApi& msi_ = Get<IMsiApi>();
    const InterfacePtr<installer::IInstallerLock> installerLock_ =
        tuva::TryGet<installer::IInstallerLock>(*context().locator);
    const std::vector<PatchFamilyEntry> families_ = LoadFamilies();
};

}  // namespace

extern const LogicRegistryRecord kMspWatcher = LogicRegistryRecord::Of<MspWatcher>();

}  // namespace bl::patches
