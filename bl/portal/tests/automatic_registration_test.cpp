#include "bl/portal/registration.h"
#include "portal_fixture.h"
#include "tuva/host/event_reports.h"

namespace bl::portal {
namespace {

using enum FlowState;

struct Outlets final : tuva::Implements<IBalloonQueue, tuva::IEventReportWriter> {
    result_t Push(std::uint32_t id, const tuva::any_struct_t& params, std::uint32_t type,
                  const ToastInfo& toast) override {
        return PushBalloon({.notificationId = id, .params = params, .displayType = type, .toast = toast}, {});
    }
    result_t PushBalloon(const Balloon& balloon, tuva::IObject*) override {
        return balloons.push_back(balloon), tuva::sOk;
    }
    result_t RemoveByToastTag(std::string_view tag) override {
        return std::erase_if(balloons, [&](const Balloon& balloon) { return balloon.toast.tag == tag; }),
               tuva::sOk;
    }
    result_t WriteReport(tuva::anydescrptr_t written) override {
        return report = tuva::any_struct_t(written), tuva::sOk;
    }

    std::vector<Balloon> balloons;
    tuva::any_struct_t report;
};

struct AutomaticRegistrationTest : PortalTest {
    AutomaticRegistrationTest() {
        Put<IBalloonQueue>(outlets);
        Register(kTolkAutomaticRegistration);
        Register(kTolkAutomaticRegistrationNotifications);
        Fire(&IStartupEvent::OnStartup, true);
    }

    result_t Set(std::string_view flow, FlowState to) {
        return Get<ITolkAutomaticRegistration>()->SetFlowState(flow, to);
    }
    std::optional<FlowState> StateOf(std::string_view flow) {
        FlowState now{};
        return Get<ITolkAutomaticRegistration>()->GetFlowState(flow, now) == tuva::eNotFound
                   ? std::nullopt
                   : std::optional(now);
    }
    bool IsIdle() { return Get<IAutomaticRegistrationIdle>()->IsIdle(); }
    auto Toasts() { return Get<ITolkAutomaticRegistrationNotifications>(); }
    auto Settings() { return Get<ITolkAutomaticRegistrationNotificationsSettings>(); }

    const InterfacePtr<Outlets> outlets = Make<Outlets>();
};

TEST_F(AutomaticRegistrationTest, RunsOneFlowUntilTheConnectionSettles) {
    EXPECT_TRUE(IsIdle());
    EXPECT_EQ(Set("one", InProcess), tuva::sOk);
    EXPECT_EQ(Set("other", InProcess), tuva::eAlreadyDone);
    EXPECT_EQ(StateOf("other"), std::nullopt);
    EXPECT_EQ(Set("other", Planned), tuva::sOk);

    for (const std::uint32_t status : {0, 1, 2, 3, 4, 5}) {
        EXPECT_EQ(Set("one", InProcess), tuva::sOk);
        Become(ConnectionStatus{status});
        EXPECT_EQ(StateOf("one"), status % 2 ? InProcess : Idle) << status;
    }
    EXPECT_EQ(Set("one", Idle), tuva::sOk);
    EXPECT_FALSE(IsIdle());
    EXPECT_EQ(Set("other", Idle), tuva::sOk);
    EXPECT_TRUE(IsIdle());
}

TEST_F(AutomaticRegistrationTest, NotifiesTheUserWhenAFlowFails) {
    Fire(&ITolkRegistrationEvents::OnRegistrationError, tuva::eNotFound);  // from a sign-in
    EXPECT_EQ(Settings()->SetToastDisplayMode(BalloonDisplayMode::Ghost), tuva::sOk);
    for (const result_t error : {tuva::Result(0xA2CE000F), tuva::eAccessDenied}) {
        EXPECT_EQ(Set("one", InProcess), tuva::sOk);
        Fire(&ITolkRegistrationEvents::OnRegistrationError, error);
        EXPECT_TRUE(IsIdle());
    }
    ASSERT_EQ(outlets->balloons.size(), 1);
    const Balloon& balloon = outlets->balloons[0];
    EXPECT_EQ(balloon.notificationId, 0x3006B);
    EXPECT_EQ(Cast<TolkConnectionFailure>(balloon.params).error, tuva::eAccessDenied);
    EXPECT_THAT(balloon.toast,
                FieldsAre("TolkConnectionFailureToastTag", 604800000, BalloonDisplayMode::Ghost));
}

TEST_F(AutomaticRegistrationTest, RemovesTheToastWhenTheProductIsUnregistered) {
    EXPECT_EQ(Settings()->SetToastDisplayMode(BalloonDisplayMode::Ghost), tuva::sOk);
    EXPECT_EQ(Toasts()->ShowAutoRegisterNotification(u"ann"), tuva::sOk);
    ASSERT_EQ(outlets->balloons.size(), 1);
    EXPECT_EQ(outlets->balloons[0].notificationId, 0x40069);
    EXPECT_THAT(outlets->balloons[0].toast,
                FieldsAre("TolkAutoRegisterToastTag", 604800000, BalloonDisplayMode::Show));
    Become(ConnectionStatus::Unregistered);
    EXPECT_THAT(outlets->balloons, IsEmpty());
}

TEST_F(AutomaticRegistrationTest, WritesReportsInsteadOfToastsInReportMode) {
    EXPECT_EQ(Settings()->SetReportMode(true), tuva::sOk);
    EXPECT_EQ(Toasts()->ShowAutoRegisterNotification(u"ann"), tuva::eNotFound);

    Put<tuva::IEventReportWriter>(outlets);
    Restart();
    EXPECT_EQ(Settings()->SetReportMode(true), tuva::sOk);
    EXPECT_EQ(Toasts()->ShowAutoRegisterNotification(u"ann"), tuva::sOk);
    const auto& report = Cast<tuva::LoginReport>(outlets->report);
    EXPECT_THAT(std::tie(report.eventId, report.kind, report.time, report.login),
                FieldsAre(2401, 4, tuva::DateTime::Now(), u"ann"));
    EXPECT_THAT(outlets->balloons, IsEmpty());
}

}  // namespace
}  // namespace bl::portal
