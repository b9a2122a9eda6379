#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/core/persistent_param.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"
#include "constants.h"
#include "elapsed.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// Keeps users from being greeted with balloons after a silent update.
class BalloonSilentMode final
    : public Logic<
          BalloonSilentMode, Uses<tuva::ITimer>, Publishes<IBalloonSilentMode, IAlertDecider>,
          CreatedBy<IBalloonEvent, IUINotificationDecisionEvent, IPostInstallEvent, IGoingToStopEvent>,
          Fires<IShouldShowNotificationsEvent, IUINotificationDecisionChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kBalloonSilentModeClass;
    static constexpr char kName[] = "BalloonSilentMode";

    explicit BalloonSilentMode(Context context) : Logic(std::move(context)) {
        // If the last run didn't stop normally, its length is unknown and doesn't count.
        if (IsSilent()) RunClock();
    }
    void Shutdown() override {
        if (auto* const timer = Find<tuva::ITimer>()) std::ignore = timer->CancelAndWait(end_.get());
    }

    bool IsSilent() override { return isSilent_ != 0; }

    bool ShouldShowAlert(ost::ActionId, const ost::Serializable&) override { return !IsSilent(); }
    bool ShouldHold(const Balloon& balloon) override {
        return balloon.toast.displayMode != BalloonDisplayMode::ForceShow && IsSilent();
    }
    result_t ShouldShowNotification(const UINotification&, const UiState*,
                                    UINotificationAction& resultAction) override {
        resultAction = IsSilent() ? UINotificationAction::Postpone : UINotificationAction::Show;
        return tuva::sOk;
    }

    result_t OnPostInstall(InstallReason reason) override {
        if (reason != InstallReason::SilentUpdate) return tuva::sOk;
        return Guarded([this] {
            std::scoped_lock lock(generalLock_);
            timeBeforePowerOff_ = 0;
            isSilent_ = 1;
            RunClock();
        });
    }
    result_t OnGoingToStop() override {
        return Guarded([this] {
            std::scoped_lock lock(generalLock_);
            if (!IsSilent() || !isStartTimeValid_) return;
            std::ignore = Get<tuva::ITimer>().Cancel(end_.get());
            timeBeforePowerOff_ = timeBeforePowerOff_ + ElapsedSince(silentStartTime_).count();
            isStartTimeValid_ = false;
        });
    }

private:
    // Starts the timer for the rest of the silent period.
    void RunClock() {
        silentStartTime_ = tuva::DateTime::Now();
        isStartTimeValid_ = true;
        const Ticks used = std::min<Ticks>(Ticks(timeBeforePowerOff_.Get()), kSilentPeriod);
        const auto rest = std::chrono::ceil<std::chrono::milliseconds>(kSilentPeriod - used).count();
        TUVA_TRACE(tracer(), 700) << "Silent for " << rest << " ms";
        tuva::Check(Get<tuva::ITimer>().Set(end_.get(), static_cast<std::uint32_t>(rest)));
    }

    void End() {
        isSilent_ = 0;
        TUVA_TRACE(tracer(), 700) << "Silence is over";
        // Subscribers ignore the argument: every call means the end of silence.
        Fire(&IShouldShowNotificationsEvent::OnShouldShowNotifications, true);
        Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged);
    }

    PersistentParam<std::uint32_t> isSilent_{*this, "IsSilent"};
    PersistentParam<tuva::DateTime> silentStartTime_{*this, "SilentStartTime"};  // in this run
    PersistentParam<bool> isStartTimeValid_{*this, "IsStartTimeValid"};
    PersistentParam<std::uint64_t> timeBeforePowerOff_{*this, "TimeBeforePowerOff"};  // ticks in earlier runs
    const tuva::InterfacePtr<tuva::IRunnable> end_ = MakeCallback(GetWeakSelf(), [this] { End(); });
};

}  // namespace

extern const LogicRegistryRecord kBalloonSilentMode = LogicRegistryRecord::Of<BalloonSilentMode>();

}  // namespace bl::notifications
