#include "update_statistics.h"

#include "product_update_fixture.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

struct UpdateStatisticsTest : ProductUpdateTest {
    std::vector<std::uint32_t> States() const {
        std::vector<std::uint32_t> states;
        for (const statistics::ErrorInfo& error : around->errors) states.push_back(error.error_detail);
        return states;
    }
    UpdateValues values{tuva::Get<IBlPersistentStorage>(*context->locator)};
    StoredContent content{values, *locator, tracer.get()};
    BlockingConditionSet blocking{tracer.get()};
    const tuva::InterfacePtr<IScheduler> scheduler = Get<IScheduler>();
    UpdateSchedules schedules{*scheduler, *locator, tracer.get()};
    UpdateStatistics statistics{values, content, blocking, schedules, *around, *locator, tracer.get()};
};

TEST_F(UpdateStatisticsTest, SendsStepsOnlyAfterTheStart) {
    environment->Set(u"ZivaId", u"42");
    environment->Set(u"Localization", u"sr-Latn-RS-x1");
    values.contentId = u"{00112233-4455-6677-8899-AABBCCDDEEFF}";
    values.newVersion = u"22.0";
    statistics.Send({.step = UpdateStep::Failed, .errorCategory = 3, .errorCode = 4, .applicationIdTo = 5});
    statistics.Send({.step = UpdateStep::Failed, .errorCode = 0xE001003D});
    EXPECT_THAT(sent->Steps(), IsEmpty());
    statistics.CompleteStartup();
    ASSERT_THAT(sent->Steps(), ElementsAre(5));
    const ProductUpdateEvent& event = sent->events[0];
    EXPECT_EQ(std::tuple(event.errorCategory, event.errorCode, event.applicationIdTo, event.applicationId),
              std::tuple(3, 4, 5, 1234));
    EXPECT_EQ(std::tuple(event.machineId, event.newProductFullVersion, event.localization,
                         event.localizationCustomization),
              std::tuple("{machine}", "22.0", "sr-Latn-RS", "x1"));
    EXPECT_EQ(std::tuple(event.zivaId, event.osBits, event.osEdition), std::tuple(42, 64, 48));
    EXPECT_EQ(event.TFUCampaignID, (tuva::Guid{0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66, 0x88, 0x99,
                                               0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}));

    // An unwanted record waits for the schedule, which sends it anyway.
    sent->wanted = false;
    values.shouldShowUpgradeSuccess = UpgradeSuccess::Nothing;
    statistics.Send({.step = UpdateStep::PutOff});
    EXPECT_EQ(DueIn(kDeferredStatistics), 60s);
    EXPECT_EQ(sent->events.size(), 1);
    statistics.SendDeferred(true);
    EXPECT_THAT(sent->Steps(), ElementsAre(5, 3));
}

TEST_F(UpdateStatisticsTest, ReportsAFinalStateOnce) {
    values.state = Stage1Finished;
    around->errorResult = tuva::eNotReady;
    statistics.SendCurrentState();
    around->errorResult = sOk;
    statistics.SendCurrentState();
    statistics.SendCurrentState();
    EXPECT_THAT(States(), ElementsAre(19, 19));
    values.isTfuWithoutReboot = true;
    statistics.SendCurrentState();
    for (const ProductUpdateState state :
         {Disabled, WaitForNewVersion, WaitConflictTasks, WaitConflictTasks}) {
        values.state = state;
        blocking.Report("RebootScheduled", true);
        statistics.SendCurrentState();
    }
    EXPECT_THAT(States(), ElementsAre(19, 19, 20, 11, 11));
    EXPECT_EQ(around->errors.back().error_info, u"RebootScheduled");
    environment->Set(u"PCID", u"E8030000-0000-0000-0000-000000000000");  // this ID is in the sample
    values.state = WaitForNewVersion;
    statistics.SendCurrentState();
    EXPECT_EQ(States().back(), 0);
}

TEST_F(UpdateStatisticsTest, SendsNothingInTheOemScenario) {
    values.oemContentCachedEtag = "1";
    values.state = WaitConflictTasks;
    values.tfuFailedOpName = u"copy";
    statistics.CompleteStartup();
    statistics.Send({.step = UpdateStep::Announced});
    statistics.SendDeferred(true);
    statistics.SendCurrentState();
    EXPECT_THAT(sent->Steps(), IsEmpty());
    EXPECT_THAT(States(), IsEmpty());
}

// The setup has stored the operation.
TEST_F(UpdateStatisticsTest, ReportsAFailedOperationOnce) {
    values.tfuFailedOpName = u"copy";
    values.tfuFailedSubOpNum = 2;
    values.tfuFailedSubOpErrCode = 5;
    for (int i = 0; i < 2; ++i) statistics.CompleteStartup();
    ASSERT_EQ(around->errors.size(), 1);
    const statistics::ErrorInfo& error = around->errors[0];
    EXPECT_EQ(std::tuple(error.error_type, error.error_system, error.error_detail, error.error_info),
              std::tuple(1, 2, 5, u"copy"));
}

}  // namespace
}  // namespace bl::product_update
