// Reports what kind of installation has taken place, and ends init mode in a task.
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_sync_data.h"
#include "bl/core/tm_events.h"
#include "tuva/host/service_control.h"
#include "tuva/host/service_settings.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/sync.h"

namespace bl::migration {
namespace {

using namespace product_platform;
using tuva::result_t;

constexpr std::uint32_t kTaskManagerInitFlags = 0x1521;

// Two entry points set the mode: OnSetSettings at the start and OnProductSettingsChanged later.
// CheckInitModeOnStart then announces the mode and queues Reset, which clears it in the settings
// and in `initMode_`. The plain flags are atomic, so queries need no lock.
class InitModeResetter final
    : public Logic<InitModeResetter, Requires<IProductSyncData>,
                   Uses<tuva::IServiceControl, tuva::IServiceManager>,
                   Publishes<IInitModeInfo, IInitMode, IInstallReasonProvider, IFirstWindowShown>,
                   CreatedBy<IStartupEvent, IGoingToStopEvent, ISetSettingsEvent,
                             IProductSettingsChangedEvent, ICustomizeSettingsEvent>,
                   Fires<IInitModeResetEvent, IInitModeEvent, IPostInstallEvent, IPostMigrateEvent,
                         IPostOsUpgradeEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xF5DE3142};
    static constexpr char kName[] = "InitModeResetter";

    explicit InitModeResetter(Context context) : Logic(std::move(context)) {
        tuva::Check(initModeResetEvent_.Create(false));
    }

    // Tests one bit, so this can be false while GetInitMode returns other, non-zero flags.
    bool IsInitMode() override { return initMode_ & BL_INITMODE_INIT; }
    std::uint32_t GetInitMode() override { return initMode_; }
    // Returns true if the startup is interrupted and a Reset task is queued. Works on one copy of
    // the mode, so that the bits in the trace and the fired events agree even if the settings
    // change meanwhile.
    bool CheckInitModeOnStart() override {
        if (const std::uint32_t mode = initMode_; mode & BL_INITMODE_INIT) {
            Announce(mode);
            FlushSettings();
        }
        // Reads the mode again, because OnProductSettingsChanged may have cleared it during the
        // events or the flush. Then there is nothing to reset, and startup goes on.
        if (!IsInitMode()) return false;
        PushTask([this] { Reset(); });
        TUVA_TRACE(tracer(), 700) << "startup interrupted (install mode)";
        return true;
    }

    result_t IsInitMode(bool& initMode) override {
        initMode = IsInitMode();
        return tuva::sOk;
    }
    // Reports the state of the last OnSetSettings call. Reset and OnProductSettingsChanged leave
    // it alone, so it stays true after init mode has ended.
    result_t WasInitModeAtStart(bool& initMode) override {
        initMode = initModeAtStart_;
        return tuva::sOk;
    }
    // Success doesn't prove that init mode has ended: OnStartup, OnGoingToStop, and a Reset
    // outside service mode also release the wait. Callers that depend on the mode must query it
    // afterwards.
    result_t WaitForInitModeEnd() override {
        if (!IsInitMode()) {
            TUVA_TRACE(tracer(), 700) << "Not init mode";
            return tuva::sOk;
        }
        TUVA_TRACE(tracer(), 700) << "Init mode, waiting for init mode end";
        return TUVA_TRY(tracer(), initModeResetEvent_.Wait());
    }

    result_t GetInstallReason(InstallReason& reason) override {
        return Guarded([&] { reason = installReason_; });
    }

    result_t IsFirstWindowShown(bool& shown) override {
        shown = firstWindowShown_;
        return tuva::sOk;
    }
    result_t SetFirstWindowShown() override {
        TUVA_TRACE(tracer(), 700) << "Set first window shown";
        firstWindowShown_ = true;
        return tuva::sOk;
    }

    result_t OnStartup(bool) override {
        TUVA_TRACE(tracer(), 700) << "OnStartup";
        return initModeResetEvent_.Set();
    }
    // Releases waiting threads, since a Reset that runs while the product is stopping returns
    // without setting the event.
    result_t OnGoingToStop() override { return initModeResetEvent_.Set(); }

    result_t OnSetSettings(const ost::Serializable& settings) override {
        return Guarded([&] {
            const std::uint32_t mode = InitModeOf(settings);
            TUVA_TRACE(tracer(), 700) << "OnSetSettings: InitMode=" << mode;
            initMode_ = mode;
            initModeAtStart_ = IsInitMode();
            // A start with mode 0 keeps the stored reason. After an upgrade, for example,
            // GetInstallReason still returns Upgrade on later normal starts.
            if (mode != 0) installReason_ = ComputeInstallReason(mode);
        });
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        // Updates the current mode alone. The install reason and the mode at start describe the
        // beginning of the run and must survive the change to 0 that Reset makes.
        return Guarded([&] { initMode_ = InitModeOf(now); });
    }
    result_t OnCustomizeSettings(std::string_view, ost::Serializable& settings, std::int32_t,
                                 ost::CustomizeReason reason, void*) override {
        auto* const own = ost::Cast<ost::cBLSettingsBase>(&settings);
        // Settings of other types, and other reasons for the call, pass through unchanged.
        if (!own || reason != ost::CustomizeReason::SettingsChange) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "CustomizeSettings";
        // Settings that were read earlier must not turn init mode on again.
        if (initMode_ == 0) own->InitMode = 0;
        return tuva::sOk;
    }

private:
    static std::uint32_t InitModeOf(const ost::Serializable& settings) {
        const auto* const own = ost::Cast<ost::cBLSettingsBase>(&settings);
        tuva::Check(own != nullptr);
        return own->InitMode;
    }

    // The order decides when several bits are set: MIGRATION together with UPGRADE gives
    // Migration, and MINOR_UPGRADE together with UPGRADE gives MinorUpgrade. The environment
    // variable overrides all bits. A mode with just INIT gives Installation.
    InstallReason ComputeInstallReason(std::uint32_t mode) const {
        if (tuva::GetEnvironmentValue(context().environment.get(), u"%IsInstalledBySilentUpdate%"))
            return InstallReason::SilentUpdate;
        if (mode & BL_INITMODE_MIGRATION) return InstallReason::Migration;
        if (mode & BL_INITMODE_MINOR_UPGRADE) return InstallReason::MinorUpgrade;
        return mode & BL_INITMODE_UPGRADE ? InstallReason::Upgrade : InstallReason::Installation;
    }

    // OnInitMode comes first, whatever the other bits are. INIT with UPGRADE then fires
    // OnPostInstall. INIT with OSUPGRADE and MIGRATION fires OnPostOsUpgrade and then
    // OnPostMigrate, but not OnPostInstall.
    void Announce(std::uint32_t mode) {
        const auto bit = [mode](std::uint32_t flag) { return mode & flag ? 1 : 0; };
        TUVA_TRACE(tracer(), 700) << "Init mode values:"
                                  << "\n\tBL_INITMODE_INIT: " << bit(BL_INITMODE_INIT)
                                  << "\n\tBL_INITMODE_UPGRADE: " << bit(BL_INITMODE_UPGRADE)
                                  << "\n\tBL_INITMODE_OSUPGRADE: " << bit(BL_INITMODE_OSUPGRADE)
                                  << "\n\tBL_INITMODE_MINOR_UPGRADE: " << bit(BL_INITMODE_MINOR_UPGRADE)
                                  << "\n\tBL_INITMODE_MIGRATION: " << bit(BL_INITMODE_MIGRATION)
                                  << "\n\tBL_INITMODE_TFU_WITHOUT_REBOOT: "
                                  << bit(BL_INITMODE_TFU_WITHOUT_REBOOT);
        Fire(&IInitModeEvent::OnInitMode, mode);
        if (!(mode & (BL_INITMODE_OSUPGRADE | BL_INITMODE_MIGRATION))) {
            // Can't be Migration here, because the condition above excludes that bit.
            const InstallReason reason = ComputeInstallReason(mode);
            TUVA_TRACE(tracer(), 700)
                << "Notifying OnPostInstall, reason is " << static_cast<std::uint32_t>(reason);
            Fire(&IPostInstallEvent::OnPostInstall, reason);
        }
        if (mode & BL_INITMODE_OSUPGRADE) {
            TUVA_TRACE(tracer(), 700) << "Notifying OnPostOsUpgrade";
            Fire(&IPostOsUpgradeEvent::OnPostOsUpgrade);
        }
        if (mode & BL_INITMODE_MIGRATION) {
            TUVA_TRACE(tracer(), 700) << "Notifying OnPostMigrate";
            Fire(&IPostMigrateEvent::OnPostMigrate);
        }
    }

    // Runs as a task some time after CheckInitModeOnStart, so it checks again whether there is
    // still something to do.
    void Reset() {
        if (IsStopping()) {
            TUVA_TRACE(tracer(), 700) << "Init mode is not reset, product is stopping";
            return;
        }
        if (!IsInitMode()) {
            TUVA_TRACE(tracer(), 700) << "Already reset";
            return;
        }
        if (!IsServiceMode()) {
            TUVA_TRACE(tracer(), 700) << "Skip reset: not service mode";
            // The mode stays set in the settings and in `initMode_`, but waiting threads must not
            // hang, as nothing is going to reset it on this path.
            std::ignore = initModeResetEvent_.Set();
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Init mode reset begin";
        // The lock is a temporary that ends with this statement, so it isn't held during the task
        // manager's initialization or the events below.
        ProductStateWriteLock(Get<IProductSyncData>())->SetSetting(&ost::cBLSettingsBase::InitMode, 0);
        // From here on, OnCustomizeSettings clears InitMode in changed settings. Setting this
        // before the stored value is cleared would let queries report the end too early.
        initMode_ = 0;
        const result_t rc =
            ost_tuva::OstrelErrorToTuvaResult(taskManager().Initialize(kTaskManagerInitFlags));
        // Comes after the initialization, so that threads released here find it finished. A failed
        // initialization is traced and releases them too.
        std::ignore = initModeResetEvent_.Set();
        TUVA_TRACE(tracer(), 700) << "TM init completed, rc = 0x" << tuva::trace::hex << tuva::trace::setw(8)
                                  << tuva::trace::setfill('0') << tuva::Code(rc);
        TUVA_TRACE(tracer(), 700) << "OnInitModeReset";
        Fire(&IInitModeResetEvent::OnInitModeReset);
        // Follows the event, so that settings changed by its handlers are flushed together with
        // the cleared InitMode.
        FlushSettings();
    }

    // Run mode 0 counts as service mode. A missing control or a failed call gives false, although
    // `mode` is still 0 then.
    bool IsServiceMode() {
        auto* const control = Find<tuva::IServiceControl>();
        std::uint32_t mode = 0;
        return control && Succeeded(control->GetRunMode(mode)) && mode == 0;
    }

    void FlushSettings() {
        TUVA_TRACE(tracer(), 700) << "Flush settings";
        if (auto* const services = Find<tuva::IServiceManager>()) std::ignore = services->FlushSettings();
        std::ignore = taskManager().FlushSettings();
    }

    ost::ITaskManager& taskManager() const { return *context().container->GetTaskManager(); }

    // Written for non-zero modes, see OnSetSettings.
    PersistentParam<InstallReason> installReason_{*this, "InstallReason"};
    // BL_INITMODE_* bits; 0 in normal operation.
    std::atomic<std::uint32_t> initMode_ = 0;
    std::atomic<bool> firstWindowShown_ = false;
    std::atomic<bool> initModeAtStart_ = false;
    tuva::windows::Event initModeResetEvent_;  // stays set
};

}  // namespace

// Without `extern`, a constant at namespace scope would be local to this source file, and the
// package's table couldn't refer to it.
extern const LogicRegistryRecord kInitModeResetter = LogicRegistryRecord::Of<InitModeResetter>();

}  // namespace bl::migration
