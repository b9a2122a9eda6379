// Counts signs of damaged bases: abnormal exits of the product, and updates with results that the server
// lists as critical. A program outside the module reads the counts while the service restarts, and removes
// the bases. This logic then disables the protection, and starts an update.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_features.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/tm_events.h"
#include "bl/core/updatable_settings_reader.h"
#include "bl/error_reports/dump_events.h"
#include "bl/product/task_profiles.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/legacy_events.h"
#include "ostrel/records/bl_settings.h"
#include "tuva/host/power.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "updater_task.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using ost::TaskState;
using product::ITaskManager2;
using tuva::DateTime;
using tuva::result_t;

enum class BasesState : std::uint32_t { Removed = 0, Healthy = 1 };

struct BasesHealthMonitorUpdatableParams {
    std::vector<std::uint32_t> criticalUpdateErrorCodes;
    std::uint32_t updateMinHoursFailPeriod = 24;
    std::uint32_t updateMaxFailCount = 5;
    std::uint32_t productMaxFailCount = 5;
};

tuva::trace::WriteHex64 SignExtended(std::uint32_t result) {
    return {static_cast<std::uint64_t>(static_cast<std::int32_t>(result))};
}

tuva::string8_t ListCodes(const std::vector<std::uint32_t>& codes) {
    return tuva::text::Join(codes, ";",
                            [](std::uint32_t code) { return "0x" + tuva::ToString(code, {.base = 16}); });
}

class ProfileSwitch final : public tuva::Implements<product::IProfileSwitch> {
public:
    ProfileSwitch(std::weak_ptr<LogicBase> owner, std::function<void(bool&)> modify)
        : owner_(std::move(owner)), modify_(std::move(modify)) {}

    result_t OnModify(bool& enabled) override {
        const auto alive = owner_.lock();
        return alive ? tuva::Guarded(alive->tracer(), [&] { modify_(enabled); }) : tuva::sOk;
    }

private:
    const std::weak_ptr<LogicBase> owner_;
    const std::function<void(bool&)> modify_;
};

class BasesHealthMonitor final
    : public Logic<BasesHealthMonitor, Requires<IUpdateController, IRebootManager, ILegacyEventSinkStub>,
                   Listens<tuva::ISystemPowerEvents, IProductFeatureProviderEvents,
                           error_reporting::IErrorReportingEvents>,
                   CreatedBy<IStartupEvent, ITaskStateChangedEvent, IGoingToStopEvent, ISetSettingsEvent,
                             IProductSettingsChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x8CD22D89};
    static constexpr char kName[] = "BasesHealthMonitor";

    explicit BasesHealthMonitor(Context context) : Logic(std::move(context)) {
        productFailCount_ = productFailCount_ + 1;  // until this run ends normally
        std::ignore = Guarded([&] { LoadUpdatableParams(); });
        tuva::Check(Subscribe<tuva::ISystemPowerEvents>());
        std::ignore = Subscribe<IProductFeatureProviderEvents>();
        std::ignore = Subscribe<error_reporting::IErrorReportingEvents>();
    }

    // --- Exits of the product

    result_t OnGoingToStop() override { return productFailCount_ = 0, tuva::sOk; }
    result_t OnSystemShutdown() override { return productFailCount_ = 0, tuva::sOk; }
    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemWakedUp() override { return tuva::sOk; }

    result_t OnNewDump(const tuva::string16_t&, const tuva::string16_t&, bool, DateTime) override {
        return tuva::sOk;
    }
    // Without a new dump, the last run didn't crash, so only this run counts.
    result_t OnNewDumpsChecked(bool found) override {
        if (!found && !dumpWritingDisabled_) productFailCount_ = 1;
        return tuva::sOk;
    }

    result_t OnSetSettings(const ost::Serializable& settings) override {
        const auto* const product = ost::Cast<ost::cBLSettingsBase>(&settings);
        if (product && !product->m_bEnableDumpWriting) dumpWritingDisabled_ = true;
        return tuva::sOk;
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        return OnSetSettings(now);
    }

    // --- Updates

    result_t OnStartup(bool) override {
        if (basesState_ != BasesState::Removed) return tuva::sOk;
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Bases removed - start updater";
            statisticsPending_ = true;
            firstUpdateFailTime_ = DateTime::Invalid();
            SetProtectionProfileState(false);
            std::ignore = TraceFailure(
                tracer(), Get<IUpdateController>().StartUpdater(updater_io_mode::NormalLevel, 0, false),
                "Get<IUpdateController>()->StartUpdater(updater_io_mode::NormalLevel)");
        });
    }

    result_t OnTaskStateChanged(const ost::cProfileBase& task) override {
        if (!task.name.Equals(kUpdaterTask)) return tuva::sOk;
        TraceState(task);
        if (!HasFinished(task)) return tuva::sOk;
        return Guarded([&] {
            if (std::ranges::count(params_.criticalUpdateErrorCodes, task.result))
                return OnCriticalResult(task.result);
            if (task.state == TaskState::Completed) OnSuccessfulUpdate();
        });
    }

    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>& changes) override {
        if (!isProtectionDisabled_) return tuva::sOk;
        const auto protection = std::ranges::find(changes, "Protection", &FeatureStatusChange::name);
        if (protection == changes.end() || protection->state != FeatureState::Enabled) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Feature 'Protection' is available. Resume profile 'Protection'";
        return Guarded([&] { SetProtectionProfileState(true); });
    }

private:
    void LoadUpdatableParams() {
        const tuva::string16_t folder = tuva::GetEnvironmentString(context().environment.get(), u"%Data%");
        const auto block = UpdatableSettingsReader::FromFolder(*context().locator, folder)
                               .FindChild("BasesHealthMonitorUpdatableParams");
        if (!block) return;
        const UpdatableSettingsReader codes = block->GetChild("CriticalUpdateErrorCodes");
        for (std::uint32_t i = 0, count = codes.GetChildCount(); i < count; ++i)
            params_.criticalUpdateErrorCodes.push_back(codes.GetChild(i).ReadUInt32());
        const auto read = [&](std::string_view name, std::uint32_t& parameter) {
            if (const std::uint32_t value = block->ReadUInt32(name, 0)) parameter = value;
        };
        read("UpdateMinHoursFailPeriod", params_.updateMinHoursFailPeriod);
        read("UpdateMaxFailCount", params_.updateMaxFailCount);
        read("ProductMaxFailCount", params_.productMaxFailCount);
        TUVA_TRACE(tracer(), 700) << "Updatable parameters loaded. There is update bases result codes ["
                                  << ListCodes(params_.criticalUpdateErrorCodes)
                                  << "] marks as critical; updateMinHoursFailPeriod = "
                                  << params_.updateMinHoursFailPeriod
                                  << "; updateMaxFailCount = " << params_.updateMaxFailCount
                                  << "; productMaxFailCount = " << params_.productMaxFailCount;
        productMaxFailCount_ = params_.productMaxFailCount;
        updateMaxFailCount_ = params_.updateMaxFailCount;
        updateMinHoursFailPeriod_ = params_.updateMinHoursFailPeriod;
    }

    void TraceState(const ost::cProfileBase& task) {
        if (task.state == TaskState::Running) {
            TUVA_TRACE(tracer(), 700) << "Update bases started";
        } else if (task.state == TaskState::Completed) {
            TUVA_TRACE(tracer(), 700) << "Update bases completed with result = " << SignExtended(task.result);
        } else if (task.state == TaskState::Failed) {
            TUVA_TRACE(tracer(), 700) << "Update bases failed with error = " << SignExtended(task.result);
        } else {
            TUVA_TRACE(tracer(), 800)
                << "Update bases profile changed state to = " << static_cast<std::int32_t>(task.state);
        }
    }

    void OnCriticalResult(std::uint32_t result) {
        updateFailCount_ = updateFailCount_ + 1;
        // A future time is invalid (no failure yet), or comes from a wrong clock.
        if (firstUpdateFailTime_.Get() > DateTime::Now()) firstUpdateFailTime_ = DateTime::Now();
        TUVA_TRACE(tracer(), 700) << "CriticalUpdateResultCode received = " << SignExtended(result)
                                  << "; updateFailCount = " << updateFailCount_.Get()
                                  << "; firstUpdateFailTime = " << firstUpdateFailTime_.Get();
        if (ShouldRemoveBases()) PushTask([this] { RequestBasesRemoval(); });
    }

    // Compares hours, because the server's limit may overflow in ticks.
    bool ShouldRemoveBases() const {
        constexpr std::int64_t kPerHour = 3600 * DateTime::kPerSecond;
        const auto failing =
            static_cast<std::int64_t>(DateTime::Now().ticks() - firstUpdateFailTime_.Get().ticks());
        return updateFailCount_ >= params_.updateMaxFailCount &&
               failing / kPerHour >= params_.updateMinHoursFailPeriod;
    }

    void RequestBasesRemoval() {
        TUVA_TRACE(tracer(), 500) << "Bases will be deleted on restart service";
        Get<IRebootManager>().SetServiceRestartTime(DateTime::Now());
    }

    void OnSuccessfulUpdate() {
        updateFailCount_ = 0;
        firstUpdateFailTime_ = DateTime::Invalid();
        // A short update may end before the protection is disabled. Then it is enabled right afterwards.
        if (isProtectionDisabled_ || statisticsPending_) SetProtectionProfileState(true);
        basesState_ = BasesState::Healthy;
        if (statisticsPending_.exchange(false)) SendStatistics();
    }

    // Enables the protection only if this logic disabled it.
    void SetProtectionProfileState(bool enable) {
        const auto change = tuva::Make<ProfileSwitch>(GetWeakSelf(), [this, enable](bool& enabled) {
            if (enabled == enable || (enable && !isProtectionDisabled_)) return;
            enabled = enable;
            TUVA_TRACE(tracer(), 700)
                << "Profile 'Protection' state async changed to " << (enable ? "enabled" : "disabled");
            isProtectionDisabled_ = !enable;
        });
        tuva::InterfacePtr<product::ITaskProfile> profile;
        tuva::Check(tuva::Get<ITaskManager2>(*context().locator, ITaskManager2::kServiceKey)
                        ->GetTaskProfile(kProtectionProfile, profile));
        product::ITaskProfile::Operation operation;
        tuva::Check(profile->ModifyAsync(change.get(), operation));
    }

    void SendStatistics() {
        TUVA_TRACE(tracer(), 700) << "SendStatistics";
        BasesRebuildStatistics record;
        record.eventCode = record.BasesRebuilt;
        record.resultCode = 0xFF00;
        std::ignore =
            Get<ILegacyEventSinkStub>().SendEvent({u"Updater", u"Updater"}, LegacyEventData::Of(record));
    }

    BasesHealthMonitorUpdatableParams params_;  // not changed after construction

    PersistentParam<BasesState> basesState_{*this, "BasesState", BasesState::Healthy};
    PersistentParam<std::uint32_t> productFailCount_{*this, "ProductFailCount"};
    PersistentParam<std::uint32_t> updateFailCount_{*this, "UpdateFailCount"};
    PersistentParam<DateTime> firstUpdateFailTime_{*this, "FirstUpdateFailTime", DateTime::Invalid()};
    PersistentParam<bool> isProtectionDisabled_{*this, "IsDisableProfileProtection"};
    // Copies for the program that removes the bases.
    PersistentParam<std::uint32_t> productMaxFailCount_{*this, "ProductMaxFailCount"};
    PersistentParam<std::uint32_t> updateMaxFailCount_{*this, "UpdateMaxFailCount"};
    PersistentParam<std::uint32_t> updateMinHoursFailPeriod_{*this, "UpdateMinHoursFailPeriod"};

    std::atomic<bool> statisticsPending_ = false;
    std::atomic<bool> dumpWritingDisabled_ = false;
};

}  // namespace

extern const LogicRegistryRecord kBasesHealthMonitor = LogicRegistryRecord::Of<BasesHealthMonitor>();

}  // namespace bl::updater
