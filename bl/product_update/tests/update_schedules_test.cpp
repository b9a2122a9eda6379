#include "update_schedules.h"

#include "bl/agreements/agreements_service.h"
#include "testing/fake_agreements.h"
#include "testing/schedule_test.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;

struct UpdateSchedulesTest : vesp::ScheduleTest {
    UpdateSchedulesTest() { Put<agreements::IAgreementsService>(agreements); }

    // Runs `create`, and returns the time until each schedule is due.
    using Due = std::map<ScheduleId, std::chrono::seconds>;
    Due After(const std::function<void(UpdateSchedules&)>& create) {
        const auto scheduler = Get<product_platform::IScheduler>();
        UpdateSchedules schedules(*scheduler, *locator, tracer.get());
        create(schedules);
        Due due;
        for (const ScheduleId id : {kFirstNotification, kRemindMeLater, kReloadDistributive, kStartInstall,
                                    kSystemState, kHangDetection})
            if (const auto time = DueIn(id)) due[id] = *time;
        return due;
    }

    const tuva::InterfacePtr<vesp::FakeAgreements> agreements = tuva::Make<vesp::FakeAgreements>("Eula");
};

TEST_F(UpdateSchedulesTest, SchedulesEachStepWithItsDelay) {
    EXPECT_EQ(After([](auto& s) { s.CreateSystemState(), s.CreateHangDetection(); }),
              (Due{{kSystemState, 1h}, {kHangDetection, 24h}}));
    EXPECT_EQ(After([](auto& s) { s.CreateFirstNotification(0, 0); }),
              (Due{{kFirstNotification, 0s}, {kHangDetection, 24h}}));
    EXPECT_EQ(After([](auto& s) { s.CreateReloadDistributive(); }),
              (Due{{kFirstNotification, 0s}, {kReloadDistributive, 3h}, {kHangDetection, 24h}}));
    EXPECT_EQ(After([](auto& s) { s.CreateRemindMeLater(7); }),
              (Due{{kRemindMeLater, 7 * 24h}, {kHangDetection, 24h}}));
    EXPECT_EQ(After([](auto& s) { s.CreateStartInstall(), s.Remove(kHangDetection); }),
              (Due{{kStartInstall, 30min}}));

    agreements->Answer("Eula", false);
    EXPECT_EQ(After([](auto& s) { s.RemoveNotifications(), s.CreateHangDetection(); }), Due());
    // This delay exceeds the scheduler's range.
    EXPECT_GT(After([](auto& s) { s.CreateRemindMeLater(0xFFFFFFFF); })[kRemindMeLater], 365 * 24h);
}

TEST_F(UpdateSchedulesTest, UsesShortDelaysInTestMode) {
    environment->Set(u"ProductUpdateTest", u"1");
    EXPECT_EQ(
        After([](auto& s) { s.CreateRemindMeLater(7), s.CreateReloadDistributive(), s.CreateSystemState(); }),
        (Due{{kRemindMeLater, 1min}, {kReloadDistributive, 1min}, {kSystemState, 1min}}));
    EXPECT_EQ(After([](auto& s) { s.CreateStartInstall(); }), (Due{{kStartInstall, 1min}}));
}

}  // namespace
}  // namespace bl::product_update
