#include <thread>

#include "bl/statistics/statistics_sender.h"
#include "statistics_fixture.h"

namespace bl::statistics {
namespace {

struct FeatureUsageThreadsTest : FeatureUsageFixture {
    void OnFourThreads(const std::function<void(int thread)>& work) {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread) threads.emplace_back(work, thread);
    }
};

TEST_F(FeatureUsageThreadsTest, SendsEachEventOnce) {
    StartDelayed();
    OnFourThreads([&](int) {
        for (int i = 0; i < 10; ++i) {
            EXPECT_EQ(Control(u"a")->AddEvent(u"k", u"v"), sOk);
            EXPECT_TRUE(Succeeded(Control(u"a")->Finish()));
        }
    });
    std::string all;
    for (const Packet& packet : TakePackets()) all += packet.eventsJson;
    std::size_t at = 0;
    for (int i = 0; i < 40; ++i) ASSERT_NE(at = all.find("\"sequence\":", at + 1), all.npos);
    EXPECT_THAT(all.substr(at), testing::StartsWith("\"sequence\":39,"));
    EXPECT_EQ(all.rfind("\"sequence\":"), at);
}

TEST_F(FeatureUsageThreadsTest, RecordsNothingAfterConsentIsWithdrawn) {
    const auto control = Control(u"a");
    OnFourThreads([&](int thread) {
        while (control->AddEvent(u"k", u"v") == sOk && thread != 0) {
        }
        if (thread != 0) return;
        installation->allowed = FakeInstallation::kNone;
        Answer("Zeph", false);
    });
    EXPECT_THAT(Events("a"), IsEmpty());
}

TEST_F(FeatureUsageThreadsTest, AsksTheHostOnceForAllCallers) {
    StatisticsSendChecker checker(*locator);
    OnFourThreads([&](int) {
        checker.NeedToSend(u"a");
        EXPECT_TRUE(checker.sender());
    });
    EXPECT_EQ(transport->checks, 1);
}

}  // namespace
}  // namespace bl::statistics
