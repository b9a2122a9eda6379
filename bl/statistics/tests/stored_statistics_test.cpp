#include "bl/statistics/feature_usage_storage.h"
#include "bl/statistics/scan_task_statistics.h"
#include "testing/logic_test.h"

namespace bl::statistics {
extern const product_platform::Package kPackage;
}

namespace product_platform {
namespace {

using tuva::sOk;

struct StoredStatisticsTest : vesp::LogicTest {
    StoredStatisticsTest() { Register(bl::statistics::kPackage); }

    std::vector<std::uint32_t> Sessions(std::int64_t time) {
        tuva::vector_t<IScanTaskStatisticsStorage::Items> sessions;
        std::vector<std::uint32_t> numbers;
        if (scans().GetSessionsUpTo(0, time, sessions))
            for (const auto& items : sessions) numbers.push_back(items[0].session);
        return numbers;
    }
    IFeatureUsageStatisticsStorage& features() {
        return *tuva::Get<IFeatureUsageStatisticsStorage>(*locator);
    }
    IScanTaskStatisticsStorage& scans() { return *tuva::Get<IScanTaskStatisticsStorage>(*locator); }

    std::uint32_t length = 0;
};

TEST_F(StoredStatisticsTest, StoresFeatureActionsAcrossRestarts) {
    const tuva::string8_t keys[] = {"Kill Switch", "caf\u00E9\n"};
    for (const tuva::string8_t& key : keys) {
        EXPECT_EQ(features().AppendAction(key, "open", length), sOk);
        EXPECT_EQ(features().AppendAction(key, "close", length), sOk);
        EXPECT_EQ(length, 9);
    }
    EXPECT_EQ(features().NextActionSequence(), 0);
    Restart();
    EXPECT_EQ(features().NextActionSequence(), 1);

    tuva::vector_t<tuva::string8_t> found;
    EXPECT_TRUE(features().GetActionKeys(found));
    EXPECT_THAT(found, testing::UnorderedElementsAreArray(keys));
    FeatureUsageStatisticsActions actions;
    EXPECT_TRUE(features().LoadActionsWithLength(keys[1], actions, length));
    EXPECT_EQ(actions.name, keys[1]);
    EXPECT_THAT(actions.actions, testing::ElementsAre("open", "close"));

    actions.actions.erase(actions.actions.begin());
    EXPECT_TRUE(features().SaveActions(actions, length));
    EXPECT_EQ(features().GetActionsLength(keys[1]), 5);
    EXPECT_TRUE(features().RemoveActions(keys[1]));
    EXPECT_FALSE(features().RemoveActions(keys[1]));
    EXPECT_FALSE(features().LoadActions(keys[1], actions));
    EXPECT_EQ(features().GetActionsLength(keys[1]), 0);
}

TEST_F(StoredStatisticsTest, StoresSettingsOfFeatures) {
    FeatureUsageStatisticsSettings settings;
    EXPECT_FALSE(features().LoadSettings("Ipm", settings));
    EXPECT_EQ(features().SetSetting("Ipm", {"SendByPartial", "1"}), sOk);
    EXPECT_EQ(features().SetSetting("Ipm", {"SendByTimeout", "2"}), sOk);
    EXPECT_EQ(features().SetSetting("Ipm", {"SendByPartial", "3"}), sOk);
    EXPECT_TRUE(features().RemoveSetting("Ipm", "SendByTimeout"));
    EXPECT_FALSE(features().RemoveSetting("Ipm", "SendByTimeout"));
    EXPECT_TRUE(features().LoadSettings("Ipm", settings));
    ASSERT_EQ(settings.settings.size(), 1);
    EXPECT_EQ(settings.settings[0].Value, "3");
}

TEST_F(StoredStatisticsTest, CountsViews) {
    FeatureUsageViewStatistics view{.id = "Main"};
    EXPECT_FALSE(features().LoadViewStatistics(view));
    EXPECT_EQ(features().RecordView(view), sOk);
    Advance(std::chrono::minutes(1));
    const std::uint64_t first = view.timestamp;
    EXPECT_EQ(features().RecordView(view), sOk);
    EXPECT_EQ(view.counter, 2);
    EXPECT_EQ(view.timestamp, first + 60);
    FeatureUsageViewStatistics read{.id = "Main"};
    EXPECT_TRUE(features().LoadViewStatistics(read));
    EXPECT_EQ(read.timestamp, view.timestamp);
}

TEST_F(StoredStatisticsTest, StoresScansBySession) {
    EXPECT_TRUE(scans().AddItem({.session = 1, .state = 2, .timestamp = 10}));
    EXPECT_TRUE(scans().AddItem({.session = 1, .state = 1, .timestamp = 10}));
    EXPECT_FALSE(scans().AddItem({.session = 1, .state = 1, .timestamp = 10}));
    EXPECT_TRUE(scans().AddItem({.session = 12, .timestamp = 5}));
    EXPECT_TRUE(scans().AddItem({.session = 12, .timestamp = 20}));

    tuva::vector_t<IScanTaskStatisticsStorage::Items> sessions;
    EXPECT_TRUE(scans().GetAllSessions(sessions));
    ASSERT_EQ(sessions.size(), 2);
    EXPECT_EQ(sessions[1][0].state, 1);
    EXPECT_THAT(Sessions(19), testing::ElementsAre(1));
    EXPECT_TRUE(scans().RemoveSessionsUpTo(19));
    EXPECT_FALSE(scans().RemoveSessionsUpTo(19));
    EXPECT_THAT(Sessions(20), testing::ElementsAre(12));
    EXPECT_TRUE(scans().RemoveSession(12));
    EXPECT_FALSE(scans().GetAllSessions(sessions));
    EXPECT_EQ(sessions.size(), 2);
}

}  // namespace
}  // namespace product_platform
