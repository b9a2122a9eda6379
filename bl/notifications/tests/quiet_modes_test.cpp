/*
 * Checks how silent mode, the do-not-disturb modes and game mode hold back balloons, UI
 * notifications and alerts, and how a license that isn't accepted holds back balloons. The fixture
 * registers the mode logics next to the balloon queue, and its helpers switch modes through events
 * and user activities. A test turns a mode on, pushes balloons, compares what a client gets with
 * the raised product states and the deciders' answers, then ends the mode and expects the held
 * balloons. Silent mode ends by time, so its tests move the machine's clock and restart the
 * product. The license tests use a smaller fixture without the modes.
 */
#include "bl/notifications/quiet_modes.h"

#include "balloons_fixture.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/product_states.h"
#include "ostrel/records/request.h"
#include "testing/fake_agreements.h"

namespace bl::product {
extern const product_platform::LogicRegistryRecord kProductSyncData;
}

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kBalloonSilentMode, kDndMode, kEulaState, kGamingMode,
    kNotificationReporter, kProductStates, kShouldShowAlert, kUserActivities;

namespace balloon_tests {
namespace {

using testing::ElementsAre;
using States = std::set<std::string>;

enum : std::uint32_t { kGhost = 0, kShow = 1, kForced = 2 };  // the IDs are also display modes

struct QuietModesTest : BalloonsFixture {
    struct SilenceEnds final : tuva::Implements<IShouldShowNotificationsEvent> {
        result_t OnShouldShowNotifications(bool show) override { return calls.push_back(show), tuva::sOk; }
        std::vector<bool> calls;
    };

    // Gives the same answer, 0, for each state, so the tests need no mapping from states to
    // notifications.
    struct NoNotifications final : tuva::Implements<IStateToNotificationConverter> {
        std::uint32_t Convert(std::string_view) override { return 0; }
    };

    QuietModesTest() {
        Put<IStateToNotificationConverter>(tuva::Make<NoNotifications>());
        for (const auto* logic :
             {&kBalloonSilentMode, &kDndMode, &kGamingMode, &kNotificationReporter, &kProductStates,
              &kShouldShowAlert, &kUserActivities, &product::kProductSyncData})
            Register(*logic);
        // The registered modes share the IAlertDecider interface, so each one is looked up by its
        // own clsid before it is added as a decider.
        for (const auto* mode : {&kBalloonSilentMode, &kDndMode, &kGamingMode})
            EXPECT_EQ(Get<IShouldShowAlert>()->AddDecider(Get<IAlertDecider>(mode->clsid).get()), tuva::sOk);
        Connect(kFirst);
    }

    // Only the install reason starts silent mode: SilentUpdate does, while Upgrade leaves it off,
    // as the hour test checks.
    void Silence() { Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate); }
    bool IsSilent() { return Get<IBalloonSilentMode>()->IsSilent(); }
    void Busy(ActivityKind kind, bool active, UiSessionId ui = kFirst) {
        EXPECT_EQ(Get<IUserActivities>()->UpdateImportantActivity(ui, kind, active), tuva::sOk);
    }
    void FullScreen(bool on) { EXPECT_EQ(Get<IUserActivities>()->SetFullScreenState(kFirst, on), tuva::sOk); }
    // Sets both switches in one go, so a call also overrides the one that the test doesn't care
    // about. The old settings in the event are default ones, whatever an earlier call sent.
    void UseDnd(bool light, bool full) {
        ost::cBLSettings settings;
        settings.useLightDnd = light;
        settings.useFullDnd = full;
        Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, ost::cBLSettings(), settings);
    }

    // Settles first, so that state changes still under way are included. The set makes comparisons
    // independent of the order in which the provider lists the names.
    States Raised() {
        Settle();
        tuva::vector_t<tuva::string8_t> names;
        EXPECT_EQ(Get<IProductStateProvider>()->GetStates(names), tuva::sOk);
        States raised;
        for (const auto& name : names) raised.emplace(name);
        return raised;
    }
    // The predicate ignores the result code and looks at the action that a subscriber has written,
    // so the answer is true as soon as one subscriber postpones. A null ui asks without naming a
    // user interface.
    bool IsPostponed(const UiState* ui) {
        using Event = IUINotificationDecisionEvent;
        auto action = UINotificationAction::Show;
        const auto postpones = [&](result_t) { return action == UINotificationAction::Postpone; };
        return Hub<Event>()
            ->FirstAnswer(postpones, &Event::ShouldShowNotification, UINotification(), ui, action)
            .has_value();
    }
    // True if at least one subscriber answers true. E is deduced from the member pointer, so the
    // same helper serves the show question and the default action question.
    template <class E>
    bool Ask(bool (E::*question)(ost::ActionId, ost::Serializable&), ost::Serializable&& alert) {
        return Hub<E>()->FirstAnswer(std::identity(), question, ost::ActionId{}, alert).has_value();
    }
};

TEST_F(QuietModesTest, HoldsBackMessagesUntilTheModeEnds) {
    // In each row, passing lists the balloons shown while the mode is on, and held those that
    // appear once it ends. Silent mode is the strictest: it raises no product state and holds back
    // kGhost too, which the other modes let through. The game row switches light do-not-disturb
    // off during the game and on again afterwards.
    const struct {
        const char* name;
        std::function<void(bool on)> set;
        States states;
        Ids passing, held;
        bool postponesNotifications, showsAlerts;
    } modes[] = {
        {"silent",
         [&](bool on) { on ? Silence() : Advance(1h); },
         {},
         {kForced},
         {kShow, kGhost},
         true,
         false},
        {"busy",
         [&](bool on) { Busy(ActivityKind::Unknown, on); },
         {"ProductLightDndMode"},
         {kGhost, kForced},
         {kShow},
         true,
         true},
        {"full screen",
         [&](bool on) { FullScreen(on); },
         {"ProductFullDndMode"},
         {kGhost, kForced},
         {kShow},
         true,
         false},
        {"game",
         [&](bool on) { UseDnd(!on, true), Busy(ActivityKind::Game, on); },
         {"ProductGamingMode"},
         {kGhost, kForced},
         {kShow},
         false,
         false},
    };
    // The rows share one running product, so a mode that didn't end completely would spoil the
    // next row. The checks after set(false) guard against that.
    for (const auto& mode : modes) {
        SCOPED_TRACE(mode.name);
        mode.set(true);
        EXPECT_EQ(Raised(), mode.states);
        // Each balloon uses its display mode as its ID, so the IDs that come back tell which
        // display modes got through.
        for (const std::uint32_t id : {kShow, kGhost, kForced})
            Push(id, kAnyOne, {.displayMode = BalloonDisplayMode{id}});
        EXPECT_EQ(Shown(), mode.passing);
        EXPECT_EQ(IsPostponed(nullptr), mode.postponesNotifications);
        EXPECT_EQ(Ask(&IAlertShowDecisionEvent::OnDecideToShow, ost::cAskAction()), mode.showsAlerts);
        // For this question the default action is the counterpart of showing: it is taken exactly
        // in the modes that don't show alerts.
        EXPECT_EQ(Ask(&IAlertDefaultActionEvent::OnTakeDefaultAction, ost::cZephSegmentQuestion()),
                  !mode.showsAlerts);
        // A UserQuestion gets no default action in any row, not even where alerts are hidden.
        EXPECT_FALSE(Ask(&IAlertDefaultActionEvent::OnTakeDefaultAction, ost::UserQuestion()));

        // Discards the announcements made so far, so that the next check counts only those caused
        // by the end of the mode.
        Announced();
        mode.set(false);
        EXPECT_GT(Announced(), 0);
        EXPECT_EQ(Shown(), mode.held);
        EXPECT_EQ(Raised(), States{});
        EXPECT_FALSE(IsPostponed(nullptr));
        EXPECT_TRUE(Ask(&IAlertShowDecisionEvent::OnDecideToShow, ost::cAskAction()));
    }
}

TEST_F(QuietModesTest, AnnouncesUrgentBalloonsWhileOthersAreHeldBack) {
    Silence();
    Push(kShow);
    EXPECT_EQ(Shown(), Ids{});
    Announced();
    // The held kShow balloon must neither add a second announcement nor come out together with the
    // forced one.
    Push(kForced, kAnyOne, {.displayMode = BalloonDisplayMode::ForceShow});
    EXPECT_EQ(Announced(), 1);
    EXPECT_EQ(Shown(), Ids{kForced});
}

TEST_F(QuietModesTest, HoldsBackBalloonsOnlyForTheBusyUser) {
    Connect(kSecond);
    for (const UiSessionId ui : {kFirst, kSecond}) Busy(ActivityKind::Game, true, ui);
    Push(1, kEveryone);
    EXPECT_EQ(Shown(kSecond), Ids{});
    Announced();
    Busy(ActivityKind::Game, false, kSecond);  // the state stays, because the other user still plays
    EXPECT_GT(Announced(), 0);
    EXPECT_EQ(Shown(kSecond), Ids{1});
    EXPECT_EQ(Shown(kFirst), Ids{});
    // The same question gets different answers for the two users, so the decision has to depend on
    // the UiState passed in.
    const UiState first{kFirst}, second{kSecond};
    EXPECT_TRUE(IsPostponed(&first));
    EXPECT_FALSE(IsPostponed(&second));
}

TEST_F(QuietModesTest, EnablesDoNotDisturbModesAccordingToTheSettings) {
    // Only the full mode is switched off here. The light one keeps its default, which is on, as
    // the first check shows.
    ost::cBLSettings atStart;
    atStart.useFullDnd = 0;
    Fire(&ISetSettingsEvent::OnSetSettings, atStart);
    // Both activities last until the end of the test, so the changes in the raised states come
    // from the settings alone.
    Busy(ActivityKind::Unknown, true);
    FullScreen(true);
    EXPECT_EQ(Raised(), States{"ProductLightDndMode"});
    UseDnd(true, true);
    // The extra parentheses keep the macro from splitting the braced list at its comma.
    EXPECT_EQ(Raised(), (States{"ProductFullDndMode", "ProductLightDndMode"}));
    UseDnd(false, true);
    EXPECT_EQ(Raised(), States{"ProductFullDndMode"});
}

TEST_F(QuietModesTest, EndsSilentModeAfterAnHourOfRunningTime) {
    // The time that passes here must not count towards the hour, so silent mode has to survive
    // even 5 hours.
    const auto restart = [&](winapi::Ticks100ns off) {
        Restart();
        Advance(off);
        EXPECT_TRUE(IsSilent());
    };
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Upgrade);
    EXPECT_FALSE(IsSilent());
    Silence();
    Advance(20min);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    // A normal stop saves the running time so far and marks the start time as no longer valid.
    EXPECT_EQ(Stored<std::uint32_t>("BalloonSilentMode", "IsSilent"), 1);
    EXPECT_EQ(Stored<bool>("BalloonSilentMode", "IsStartTimeValid"), false);
    restart(5h);

    Advance(30min);
    restart(1min);  // without a normal stop, so this run doesn't count

    // The clock now stands an hour earlier, before this run began, so the run's length would be
    // negative. The stored time must stay at the 20 minutes of the first run instead of shrinking
    // or wrapping around.
    machine.clock().SetTime(tuva::DateTime::Now().ticks() - 3600 * tuva::DateTime::kPerSecond);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(Stored<std::uint64_t>("BalloonSilentMode", "TimeBeforePowerOff"),
              20 * 60 * tuva::DateTime::kPerSecond);
    restart(1min);

    const auto ends = tuva::Make<SilenceEnds>();
    Subscribe<IShouldShowNotificationsEvent>(ends.get());
    // 20 stored minutes and these 39 make 59, so silence still holds, and the next minute
    // completes the 60. Had the minute after the last restart counted, silence would be over
    // already.
    Advance(39min);
    EXPECT_TRUE(IsSilent());
    Advance(1min);
    EXPECT_FALSE(IsSilent());
    // The end is reported once, with show set to true.
    EXPECT_THAT(ends->calls, ElementsAre(true));
    // Silence that has run out must not come back with the next start.
    Restart();
    EXPECT_FALSE(IsSilent());
}

struct EulaTest : BalloonsFixture {
    void Tell(const char* agreement, bool accepted) {
        Fire(&agreements::IAgreementFactRegisteredEvent::OnAgreementFactRegistered,
             agreements::AgreementAcceptanceFact{.agreementId = agreement, .accepted = accepted});
    }
};

TEST_F(EulaTest, HoldsBackUrgentBalloonsUntilTheLicenseIsAccepted) {
    PutEvents<agreements::IAgreementFactRegisteredEvent>();
    Register(kEulaState);
    Connect(kFirst);
    // ForceShow gets through the quiet modes, but not past a missing license.
    Push(1, kAnyOne, {.displayMode = BalloonDisplayMode::ForceShow});
    EXPECT_EQ(Shown(), Ids{});  // without an agreements service
    EXPECT_EQ(agreements::SetEulaAccepted(*locator), tuva::eInterfaceNotSupported);
    Put<agreements::IAgreementsService>(tuva::Make<vesp::FakeAgreements>());
    EXPECT_EQ(Shown(), Ids{});
    EXPECT_THAT(Traces(), testing::HasSubstr("Balloon is suppressed because there is no EULA"));

    Announced();
    // Neither another agreement nor a refused license may wake the clients.
    Tell("Marketing", true);
    Tell("Eula", false);
    EXPECT_EQ(Announced(), 0);
    // Acceptance is recorded before the event is fired, and both steps together lead to a single
    // announcement.
    EXPECT_EQ(agreements::SetEulaAccepted(*locator), tuva::sOk);
    Tell("Eula", true);
    EXPECT_EQ(Announced(), 1);
    EXPECT_EQ(Shown(), Ids{1});
    EXPECT_TRUE(Get<IIpmAgreementsAcceptanceFactProvider>()->IsEulaAccepted());
}

}  // namespace
}  // namespace balloon_tests
}  // namespace bl::notifications
