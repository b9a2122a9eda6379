// Modes that hold back messages while the user is busy. Decisions depend on the current activities, not on
// the product's states, which a task updates later, because callers may hold locks.
//
// Every change is announced, even if the states stay the same: a mode may have ended in only one session, or
// may have started and ended before the task ran.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// Ghosts don't pop up, and forced balloons are shown anyway.
bool Disturbs(const Balloon& balloon) {
    return balloon.toast.displayMode == BalloonDisplayMode::Show;
}

// Clears a state that doesn't apply instead of skipping it, because an earlier task may have
// raised it.
void SetState(const ProductStateWriterGuard& states, std::string_view name, bool raised) {
    tuva::Check(raised ? states->Set(name, IProductStateWriter::kRaise) : states->Clear(name));
}

// Carries a change from its trigger to a queued task, which writes the states and then fires the
// event. The derived mode supplies WriteStates and its decisions, and lists further events in
// Entries.
template <class Derived, class... Entries>
class BusyMode : public Logic<Derived, Requires<IProductStateWriter, IUserActivities>,
                              Publishes<IAlertDecider>, CreatedBy<IBalloonEvent>, Follows<IActivitiesSink>,
                              Fires<IUINotificationDecisionChangedEvent>, Entries...> {
public:
    using BusyMode::Logic::Logic;

    result_t OnActivitiesChanged() override { return UpdateLater(); }

protected:
    // The result covers only the queuing. Update drops errors from writing the states.
    result_t UpdateLater() {
        return this->Guarded([this] { this->PushTask([this] { Update(); }); });
    }

private:
    // Called under the guard, so that the last of several tasks writes the latest state.
    virtual void WriteStates(const ProductStateWriterGuard& states) = 0;

    void Update() {
        // The temporary writer guard lives until WriteStates has returned, so End comes after the
        // last change and a mode's states are announced together.
        std::ignore = this->Guarded(
            [this] { WriteStates(ProductStateWriterGuard(this->template Get<IProductStateWriter>())); });
        // Fired after Guarded has returned, and even if writing failed, because decisions don't
        // read the states.
        this->Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged);
    }
};

class DndModeLogic final
    : public BusyMode<DndModeLogic, CreatedBy<IUINotificationDecisionEvent, IFullScreenStateEvent,
                                              ISetSettingsEvent, IProductSettingsChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kDndModeClass;
    static constexpr char kName[] = "DndModeLogic";

    using BusyMode::BusyMode;

    // Light mode doesn't stop alerts; it holds back only balloons and notifications, through IsOn.
    bool ShouldShowAlert(ost::ActionId, const ost::Serializable&) override { return !IsFull(); }
    bool ShouldHold(const Balloon& balloon) override { return Disturbs(balloon) && IsOn(balloon.target); }
    result_t ShouldShowNotification(const UINotification&, const UiState* ui,
                                    UINotificationAction& resultAction) override {
        return Guarded([&] {
            // Without a UiState, an important activity in any session is enough to postpone.
            const bool on = IsOn(ui ? ui->guiId : UiSessionId::Any);
            resultAction = on ? UINotificationAction::Postpone : UINotificationAction::Show;
        });
    }

    result_t OnFullScreenState(bool fullScreen) override {
        // The event may repeat the same state, so only a real change queues a task.
        return Changes(fullScreen_, fullScreen) ? UpdateLater() : tuva::sOk;
    }
    result_t OnSetSettings(const ost::Serializable& record) override {
        const auto* const settings = ost::Cast<ost::cBLSettingsBase>(&record);
        if (!settings) return tuva::sOk;
        // Both flags are exchanged before the test. Joined in one || expression, a change of the
        // first would leave the second flag at its old value. If both change, one task is still
        // enough.
        const bool light = Changes(useLightDnd_, settings->useLightDnd);
        const bool full = Changes(useFullDnd_, settings->useFullDnd);
        return light || full ? UpdateLater() : tuva::sOk;
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        return OnSetSettings(now);
    }

private:
    // Stores and compares in one atomic step, so if two threads bring the same new value, one of
    // them sees the change. With true stored, the first exchange(false) returns true and reports a
    // change; the second returns false and doesn't.
    static bool Changes(std::atomic<bool>& flag, bool value) { return flag.exchange(value) != value; }

    bool IsLight(UiSessionId session) {
        return useLightDnd_ && Get<IUserActivities>().HasImportantActivity(session);
    }
    // Has no session: while this is true, IsOn is true for every session.
    bool IsFull() const { return useFullDnd_ && fullScreen_; }
    bool IsOn(UiSessionId session) { return IsFull() || IsLight(session); }

    void WriteStates(const ProductStateWriterGuard& states) override {
        SetState(states, "ProductLightDndMode", IsLight(UiSessionId::Any));
        SetState(states, "ProductFullDndMode", IsFull());
    }

    // Atomic because decisions read them outside Guarded. Until settings arrive, both modes are
    // enabled, but full mode still needs a full screen.
    std::atomic<bool> useLightDnd_ = true, useFullDnd_ = true, fullScreen_ = false;
};

// Has no setting to switch it off and ignores full screen; a change of activities is its one
// trigger.
class GamingMode final : public BusyMode<GamingMode> {
public:
    static constexpr tuva::ClassId kClassId = kGamingModeClass;
    static constexpr char kName[] = "GamingMode";

    using BusyMode::BusyMode;

    // No session is passed with an alert, so a game in any session stops it, while a balloon is
    // held according to its own target.
    bool ShouldShowAlert(ost::ActionId, const ost::Serializable&) override { return !IsOn(UiSessionId::Any); }
    bool ShouldHold(const Balloon& balloon) override { return Disturbs(balloon) && IsOn(balloon.target); }

private:
    bool IsOn(UiSessionId session) {
        return Get<IUserActivities>().HasImportantActivity(session, ActivityKind::Game);
    }

    void WriteStates(const ProductStateWriterGuard& states) override {
        SetState(states, "ProductGamingMode", IsOn(UiSessionId::Any));
    }
};

}  // namespace

// Without extern, a const object at namespace scope would have internal linkage, and other source
// files couldn't refer to it.
extern const LogicRegistryRecord kDndMode = LogicRegistryRecord::Of<DndModeLogic>();
extern const LogicRegistryRecord kGamingMode = LogicRegistryRecord::Of<GamingMode>();

}  // namespace bl::notifications
