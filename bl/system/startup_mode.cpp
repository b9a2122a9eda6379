// Lets the service start with Windows or on demand, depending on the product's settings.
//
// The delayed start and changed settings queue their updates on the pipeline. The stop waits for them, so
// that a new setting applies even after an immediate reboot.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/notifications/product_states.h"
#include "tuva/bool_text.h"
#include "tuva/host/hips_state.h"
#include "tuva/host/service_control.h"

namespace bl::system {
namespace {

using namespace product_platform;
using app_ctrl::IHipsServiceStateController;
using tuva::result_t;

constexpr std::uint32_t kRetrySchedule = 0x84A7B93E;
constexpr std::chrono::seconds kRetryPeriod{60};
constexpr char kNotAutoRunState[] = "ProductNotAutoRun";

bool AutoStartOf(const ost::Serializable& settings) {
    const auto* const product = ost::Cast<ost::cBLSettingsBase>(&settings);
    tuva::Check(product != nullptr);
    return product->autoStart != 0;
}

class StartupMode final
    : public Logic<StartupMode, WithPipeline, Requires<IScheduler, IProductStateWriter, IProductSyncData>,
                   CreatedBy<IStartupDelayedEvent, IGoingToStopEvent, ISetSettingsEvent,
                             IProductSettingsChangedEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xCE747BC1};
    static constexpr char kName[] = "StartupMode";
    using Logic::Logic;

    result_t OnSetSettings(const ost::Serializable& settings) override {
        return Guarded([&] { SetHipsOfflineControl(AutoStartOf(settings)); });
    }

    result_t OnStartupDelayed() override {
        started_ = true;
        return PushSequentialTask([this] {
            {
                // Locked until the state is set, so that a new setting can clear it only afterwards.
                const ProductStateLock product(Get<IProductSyncData>());
                if (!product->settings.autoStart) SetNotAutoRun(true);
            }
            std::ignore = UpdateStartupMode();
        });
    }

    result_t OnProductSettingsChanged(const ost::Serializable& before,
                                      const ost::Serializable& now) override {
        return Guarded([&] {
            const bool autoStart = AutoStartOf(now);
            if (autoStart == AutoStartOf(before)) return;
            std::ignore = PushSequentialTask([this] { UpdateOrRetry(); });
            SetNotAutoRun(!autoStart);
            SetHipsOfflineControl(autoStart);
        });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kRetrySchedule) return tuva::sOk;
        return Guarded([&] { Retry(); });
    }

    result_t OnGoingToStop() override {
        return Guarded([&] { PerformScheduledUpdate(); });
    }

private:
    // Updates hold `generalLock_` from reading the setting to changing the schedule. Otherwise, the slower of
    // two could apply the older setting, or remove the schedule that the newer one needs.

    void UpdateOrRetry() {
        const std::scoped_lock lock(generalLock_);
        if (Succeeded(UpdateStartupMode())) {
            std::ignore = Get<IScheduler>().Remove(kRetrySchedule);
        } else {
            std::ignore = Get<IScheduler>().Add(Schedule(kRetrySchedule, "UpdStartup")
                                                    .OnceAfter(kRetryPeriod)
                                                    .ClearSingleRun()
                                                    .RepeatEverySeconds(kRetryPeriod));
        }
    }

    void Retry() {
        const std::scoped_lock lock(generalLock_);
        if (const result_t result = UpdateStartupMode(); Succeeded(result)) {
            std::ignore = Get<IScheduler>().Remove(kRetrySchedule);
        } else {
            TUVA_TRACE(tracer(), 300)
                << "Updating startup mode failed (" << result << "), waiting another minute...";
        }
    }

    void PerformScheduledUpdate() {
        TUVA_TRACE(tracer(), 700) << "PerformScheduledUpdate";
        const std::scoped_lock lock(generalLock_);
        if (started_ && !Get<IScheduler>().Exists(kRetrySchedule)) return;
        TUVA_TRACE(tracer(), 700) << "Call UpdateStartupMode on StartupMode::PerformScheduledUpdate";
        std::ignore = Get<IScheduler>().Remove(kRetrySchedule);
        std::ignore = UpdateStartupMode();
    }

    result_t UpdateStartupMode() {
        const std::scoped_lock lock(generalLock_);
        const bool autoStart = ProductStateLock(Get<IProductSyncData>())->settings.autoStart != 0;
        TUVA_TRACE(tracer(), 700) << "Updating startup mode, autostart (" << tuva::TrueOrFalse(autoStart)
                                  << ")";
        tuva::InterfacePtr<tuva::IServiceControl> serviceControl;
        if (const result_t found = tuva::GetInterfaceNoThrow(*context().locator, serviceControl);
            Failed(found))
            return TraceFailure(tracer(), found,
                                "tuva::GetInterface(GetServiceLocator(), serviceControl.Ref())");
        const result_t result = TUVA_TRY(tracer(), serviceControl->SetAutoStartMode(autoStart));
        if (Succeeded(result)) {
            TUVA_TRACE(tracer(), 700) << "Updating startup mode succeeded";
        }
        return result;
    }

    void SetNotAutoRun(bool raised) {
        const ProductStateWriterGuard states(Get<IProductStateWriter>());
        std::ignore = raised ? states->Set(kNotAutoRunState, IProductStateWriter::kRaise)
                             : states->Clear(kNotAutoRunState);
    }

    void SetHipsOfflineControl(bool enabled) {
        const auto hips = tuva::TryGet<IHipsServiceStateController>(*context().locator);
        if (!hips) return;
        tuva::Check(hips->SetOfflineControl(enabled));
        TUVA_TRACE(tracer(), 700) << "Hips offline control is set to " << tuva::TrueOrFalse(enabled);
    }

    std::atomic<bool> started_ = false;
};

}  // namespace

extern const LogicRegistryRecord kStartupMode = LogicRegistryRecord::Of<StartupMode>();

}  // namespace bl::system
