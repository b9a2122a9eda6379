#include "host/statistics/statistics_file.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

struct UsageTest : ProductTest {
    void Consent() {
        Run("agreements accept Zeph");
        Run("agreements accept Marketing");
    }
    // Restarts the product, and returns the usage records sent so far.
    std::vector<std::string> SentAfterRestart() {
        Restart();
        std::vector<std::string> lines = host().Get<StatisticsFile>().Lines();
        std::erase_if(lines, [](const std::string& line) { return !line.starts_with("0x4449545b "); });
        return lines;
    }
};

TEST_F(UsageTest, SendsUsageOnceAfterTheNextStart) {
    Start();
    Consent();
    EXPECT_EQ(Run("usage Console Theme dark"), "Recorded.\n");
    EXPECT_THAT(Run("statistics"), testing::Not(HasSubstr("Console")));
    const std::string packet =
        R"(0x4449545b {"feature":"Console","eventsJson":"{\"Context\":{\"0000\":{\"key\":\"Theme\",\"value\":\"dark\",)";
    EXPECT_THAT(SentAfterRestart(), testing::ElementsAre(testing::StartsWith(packet)));
    EXPECT_THAT(Run("statistics"),
                testing::AllOf(HasSubstr(packet), testing::Not(HasSubstr(R"("appId":0)"))));
    EXPECT_EQ(SentAfterRestart().size(), 1);
}

TEST_F(UsageTest, RequiresBothAgreements) {
    Start();
    for (const std::string agreement : {"Zeph", "Marketing"}) {
        Consent();
        Run("agreements revoke " + agreement);
        EXPECT_THAT(Run("usage Console Theme dark"), HasSubstr("isn't allowed"));
    }
    Consent();
    EXPECT_THAT(SentAfterRestart(), testing::IsEmpty());
}

TEST_F(UsageTest, DiscardsUsageWhenEitherAgreementIsRevoked) {
    Start();
    for (const std::string agreement : {"Zeph", "Marketing"}) {
        Consent();
        Run("usage Console Theme dark");
        Run("agreements revoke " + agreement);
        EXPECT_THAT(SentAfterRestart(), testing::IsEmpty());
        Consent();
        EXPECT_THAT(SentAfterRestart(), testing::IsEmpty());
    }
}

TEST_F(UsageTest, KeepsUsageWhileItsStreamIsRefused) {
    Start();
    Consent();
    Run("usage Console Theme dark");
    Stop();
    host().Get<StatisticsFile>().Refuse(u"0x4449545b");
    Start();
    EXPECT_EQ(SentAfterRestart().size(), 1);

    Run("usage Console Theme light");
    Run("agreements revoke Zeph");
    Consent();
    EXPECT_EQ(SentAfterRestart().size(), 1);
}

TEST_F(UsageTest, DropsFeaturesThatMatchTheStreamFilter) {
    Start();
    Consent();
    Run("usage Console Theme dark");
    Run("usage Other Theme dark");
    Stop();
    host().Get<StatisticsFile>().SetFilter(u"0x4449545b", u"Con*");
    Start();
    EXPECT_THAT(SentAfterRestart(), testing::ElementsAre(HasSubstr("Other")));
}

TEST_F(UsageTest, FindsMessageRecordsByBothIds) {
    Start();
    const std::pair<std::uint32_t, std::uint32_t> ids[] = {
        {0x139AD078, 0x27E9FCAF}, {0xAAA30075, 0x78E033D8}, {0x9E831B48, 0x95512411}};
    for (const auto& [engine, module] : ids)
        EXPECT_STREQ(tuva::GetSerObjDescriptor(*host().locator, tuva::SerId{engine}).name,
                     tuva::GetSerObjDescriptor(*host().locator, tuva::SerId{module}).name);
}

}  // namespace
}  // namespace host
