/*
 * Checks two cooperating services: one records important activities and the full-screen state per
 * user interface, the other holds listed requests while such an activity runs. The fixture
 * registers both, logs a second user on and subscribes one listener to both kinds of events. Tests
 * change the state through IUserActivities or by firing session events, then compare the queries
 * with what the listener collected.
 */
#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"
#include "tuva/host/sessions.h"
#include "winapi/machine/accounts.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kBusyUserNotifications, kUserActivities;

namespace {

using namespace product_platform;
using testing::ElementsAre;

constexpr UiSessionId kFirst = MakeUiSessionId(1, 100), kSecond = MakeUiSessionId(2, 200);

struct UserActivitiesTest : vesp::LogicTest {
    struct Listener final : tuva::Implements<IActivitiesSink, IFullScreenStateEvent> {
        tuva::result_t OnActivitiesChanged() override { return ++changes, tuva::sOk; }
        tuva::result_t OnFullScreenState(bool on) override { return states.push_back(on), tuva::sOk; }
        int changes = 0;
        std::vector<bool> states;
    };

    UserActivitiesTest() {
        PutEvents<IUiSessionEvents>();
        PutEvents<tuva::ISessionChangeEvent>();
        machine.accounts().LogOn(u"Guest", 2);
        Register(kUserActivities);
        Register(kBusyUserNotifications);
        Subscribe<IActivitiesSink>(listener.get());
        Subscribe<IFullScreenStateEvent>(listener.get());
        activities = Get<IUserActivities>();
    }
    // Returns the changes since the last call and resets the counter, so each check counts from
    // the one before.
    int Changes() { return std::exchange(listener->changes, 0); }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
    tuva::InterfacePtr<IUserActivities> activities;
};

TEST_F(UserActivitiesTest, EndsActivitiesInOneSessionOrInAll) {
    using enum ActivityKind;
    EXPECT_EQ(activities->UpdateImportantActivity(UiSessionId::Invalid, Game, true), tuva::eInvalidArgument);
    EXPECT_EQ(activities->UpdateImportantActivity(kFirst, Game, true), tuva::sOk);
    EXPECT_EQ(activities->UpdateImportantActivity(kFirst, Game, true), tuva::sOk);  // already active
    EXPECT_EQ(Changes(), 1);
    EXPECT_TRUE(activities->HasImportantActivity(kFirst, Game));
    EXPECT_FALSE(activities->HasImportantActivity(kFirst, Unknown));
    EXPECT_TRUE(activities->HasImportantActivity(MakeUiSessionId(1, 101)));  // the same session
    EXPECT_FALSE(activities->HasImportantActivity(kSecond));
    EXPECT_TRUE(activities->HasImportantActivity(UiSessionId::Any));

    std::ignore = activities->UpdateImportantActivity(kSecond, Unknown, true);
    // Any ends Unknown in every session, here in kSecond; the Game of kFirst is another kind and
    // goes on.
    std::ignore = activities->UpdateImportantActivity(UiSessionId::Any, Unknown, false);
    EXPECT_FALSE(activities->HasImportantActivity(kSecond));
    EXPECT_TRUE(activities->HasImportantActivity(kFirst));

    Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.uiProcessId = 100, .guiId = kFirst});
    EXPECT_FALSE(activities->HasImportantActivity(UiSessionId::Any));
    // Counted since the last check: the start in kSecond, the end through Any and the disconnect.
    EXPECT_EQ(Changes(), 3);

    std::ignore = activities->UpdateImportantActivity(UiSessionId::Any, Unknown, true);
    EXPECT_TRUE(activities->HasImportantActivity(kSecond));
}

TEST_F(UserActivitiesTest, AnnouncesTheFullScreenStateWheneverItIsSet) {
    // Differs from the first state set, so the first round fails if GetFullScreenState doesn't
    // write its result.
    bool fullScreen = true;
    // The second true changes nothing but is announced too, unlike a repeated important activity.
    for (const bool state : {false, true, true}) {
        EXPECT_EQ(activities->SetFullScreenState(kFirst, state), tuva::sOk);
        EXPECT_EQ(Get<IFullScreenStateInfo>()->GetFullScreenState(fullScreen), tuva::sOk);
        EXPECT_EQ(fullScreen, state);
    }
    EXPECT_THAT(listener->states, ElementsAre(false, true, true));
}

TEST_F(UserActivitiesTest, EndsTheFullScreenStateWhenTheLastReporterDisconnects) {
    // A full-screen state needs one definite reporter, so Any is refused here, although activities
    // accept it.
    EXPECT_EQ(activities->SetFullScreenState(UiSessionId::Any, true), tuva::eInvalidArgument);
    for (const UiSessionId ui : {kFirst, kSecond})
        EXPECT_EQ(activities->SetFullScreenState(ui, true), tuva::sOk);
    listener->states.clear();
    // Process 101 never reported, so three disconnects give two events: true while kSecond still
    // reports, then false.
    for (const UiSessionId ui : {MakeUiSessionId(1, 101), kFirst, kSecond})
        Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.guiId = ui});
    EXPECT_THAT(listener->states, ElementsAre(true, false));
}

TEST_F(UserActivitiesTest, IgnoresTheFullScreenStateOfInactiveSessions) {
    EXPECT_EQ(activities->SetFullScreenState(kFirst, true), tuva::sOk);
    for (const bool isThere : {false, true}) {
        // The report itself is kept: it stops counting while session 1 is disconnected and counts
        // again once the session is back, without a new call.
        machine.accounts().SetConnected(1, isThere);
        Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionConsoleConnect, 2);
    }
    EXPECT_THAT(listener->states, ElementsAre(true, false, true));
}

TEST_F(UserActivitiesTest, HoldsListedRequestsWhileTheUserIsBusy) {
    const auto control = Get<IBusyUserNotificationsControl>();
    EXPECT_EQ(control->SetFirstList({1}), tuva::sOk);
    EXPECT_EQ(control->SetSecondList({2, 3}), tuva::sOk);
    EXPECT_EQ(control->SetFirstList({4}), tuva::sOk);  // replaces the first list
    EXPECT_FALSE(control->ShouldHold(3, kFirst));
    std::ignore = activities->UpdateImportantActivity(kFirst, ActivityKind::Unknown, true);
    EXPECT_TRUE(control->ShouldHold(3, kFirst));
    // Both lists count: 3 is from the second, 4 from the first.
    EXPECT_TRUE(control->ShouldHold(4, kFirst));
    EXPECT_FALSE(control->ShouldHold(1, kFirst));
    // Session 2 has no activity, so request 3 isn't held there although it is listed.
    EXPECT_FALSE(control->ShouldHold(3, kSecond));
}

}  // namespace
}  // namespace bl::notifications
