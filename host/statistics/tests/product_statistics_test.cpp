#include "bl/core/product_hotfix.h"
#include "bl/statistics/additional_info.h"
#include "bl/statistics/ipm_statistics.h"
#include "bl/statistics/uninstall_packet.h"
#include "host/process/installation.h"
#include "host/statistics/page_heap.h"
#include "host/statistics/statistics_file.h"
#include "testing/product/product_test.h"
#include "testing/uninstall_packet_reader.h"
#include "tuva/host/latest_binaries.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using namespace bl::statistics;
using testing::AllOf;
using testing::ElementsAre;
using testing::Not;

struct ProductStatisticsTest : ProductTest {
    std::vector<std::string> Sent(std::string_view text) {
        std::vector<std::string> lines = host().Get<StatisticsFile>().Lines();
        std::erase_if(lines, [&](const std::string& line) { return line.find(text) == line.npos; });
        return lines;
    }
};

TEST_F(ProductStatisticsTest, ReportsEveryTaskFailure) {
    const auto report = AllOf(testing::StartsWith("ErrorWatch "), HasSubstr(R"("error_info":"Protection")"),
                              HasSubstr("10.0.19045"));
    Start();
    Run("agreements accept Zeph");
    EXPECT_EQ(Run("task Protection fail"), "");
    EXPECT_EQ(Run("task Protection fail"), "task: the task isn't running\n");
    EXPECT_THAT(Sent(R"("error_type":4,)"), ElementsAre(report));
    EXPECT_THAT(Run("statistics"), HasSubstr(R"("error_type":4,)"));
    Run("task Protection start");
    Run("task Protection fail");
    EXPECT_THAT(Sent(R"("error_type":4,)"), ElementsAre(report, report));
}

TEST_F(ProductStatisticsTest, ReportsOnlyTheRefusalWhenAgreementsAreRefused) {
    Start();
    for (const char* line : {"agreements revoke Zeph", "agreements revoke Marketing", "eula revoke"})
        Run(line);
    Restart();
    for (const char* line : {"task Protection fail", "publish patch 1.0.1", "task Updater start",
                             "reports crash", "reports check", "usage Console Theme dark", "clock +25h"})
        Run(line);
    Restart();
    Run("clock +1h");
    EXPECT_THAT(host().Get<StatisticsFile>().Lines(),
                AllOf(Not(testing::IsEmpty()), testing::Each(testing::StartsWith("0x1413ab69 "))));
}

TEST_F(ProductStatisticsTest, ReportsFailuresAfterAnUpdate) {
    Start();
    Run("agreements accept Zeph");
    Run("task Updater start");
    Run("reports crash");
    Run("reports check");
    EXPECT_THAT(
        Sent("0x43bd1e8b "),
        ElementsAre(HasSubstr(R"("fault_process_name":"qmx.exe","fault_module_name":"bl_vesp.dll")")));

    Get<qmxmain::IServiceUsingLatestBinaries>()->OnBinariesUpdated();
    EXPECT_TRUE(Get<product_platform::IProductHotfix>()->CheckFailedByNotUsingLatestBinaries());
    Restart();
    EXPECT_THAT(Sent(R"("error_type":1,)"), ElementsAre(HasSubstr(R"("error_info":"")")));
}

TEST_F(ProductStatisticsTest, RecordsMessageStatisticsOnlyWithBothAgreements) {
    Start();
    const auto sendAll = [&](std::string_view content) {
        tuva::Check(Get<IIpmStatisticsSender>()->Send(IpmStatisticPlace::Balloon, IpmStatisticAction::Revoked,
                                                      content));
        const auto statistics = Get<IIpmStatistics>();
        Settle();
        return std::vector{statistics->SendApplicationButtonShown(content, "ok"),
                           statistics->SendContentRead({"a"}),
                           statistics->SendLicenseNotificationShown({}, content)};
    };
    Run("agreements accept Zeph");
    EXPECT_THAT(sendAll("unasked"), testing::Each(tuva::sFalse));
    Run("agreements accept Marketing");
    EXPECT_THAT(sendAll("allowed"), testing::Each(tuva::sOk));
    EXPECT_THAT(Sent("FeatureUsageStatisticsIPMTechnical "),
                ElementsAre(AllOf(HasSubstr("RemovedFromUIQueue.Revoked"), HasSubstr("allowed"),
                                  Not(HasSubstr("unasked")))));
    Run("agreements revoke Marketing");
    Run("agreements accept Marketing");
    Run("clock +1h");
    EXPECT_THAT(Sent("Ipm "), testing::IsEmpty()) << "revoking the consent discards the gathered statistics";
}

TEST_F(ProductStatisticsTest, TurnsThePageHeapOnAfterThreeReboots) {
    machine.files().Write(PathIn(kDataFolder, u"csprmz.xms"),
                          R"(<Settings><AppVerifierSpecialUpdatableParams
        UntilPeriod="4000000000" PageHeapRandomProbability="25" ProbabilityPercent="100"/></Settings>)");
    Start();
    EXPECT_THAT(Traces(), HasSubstr("AppVerifier off because there was 0 reboots"));
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(host().Get<PageHeap>().lastSetting(), PageHeap::Setting());
        Stop();
        machine.clock().Advance(std::chrono::hours(1));
        machine.Reboot();
        machine.accounts().LogOn(u"User", 1);
        Start();
    }
    EXPECT_THAT(Traces(), HasSubstr("AppVerifier on with PageHeapRandomProbability 25"));
    EXPECT_EQ(host().Get<PageHeap>().lastSetting(), (PageHeap::Setting{4'000'000'000, 25}));
}

TEST_F(ProductStatisticsTest, EncodesTheUninstallEventInItsPacket) {
    machine.facts().SetVersion(10, 0, 19045, 2);
    machine.facts()->processorArchitecture = winapi::PROCESSOR_ARCHITECTURE_ARM64;
    Start();
    tuva::IServiceLocator& locator = *host().locator;
    bl::statistics::UninstallEvent event;
    event.errorCode = 1602;
    event.partnerName = tuva::string16_t(300, u'ü');
    const tuva::string8_t packet = ZephUninstallPacketGenerator(locator, u"Bc").Generate(event, {1, 2}, 65);
    EXPECT_EQ(packet.find_first_of("\r\n"), packet.npos);

    const vesp::UninstallPacketReader read(locator, packet);
    EXPECT_TRUE(tuva::Equal(tuva::any_struct_t(read.Event()).view(), tuva::any_struct_t(event).view()));
    EXPECT_THAT(read.request().product, testing::FieldsAre(AllOf(testing::SizeIs(16), testing::Contains(2)),
                                                           21, 26, 1, 404, 'b', 76));
    EXPECT_THAT(read.Item<OsStatisticInfo>(0), testing::FieldsAre(0, 10, 0, 19045, u"2", Not(u""), 0, 3));
    EXPECT_EQ(read.Item<ProductStatisticInfo>(1).bundleProductType, 65);

    host().environment->Set(u"ProductType", u"tarq");
    host().environment->Set(u"ProductVersion", u"3.4");
    const ZephUninstallPacketGenerator other(locator, u"");
    EXPECT_THAT(vesp::UninstallPacketReader(locator, other.Generate(event, {}, 0)).request().product,
                testing::FieldsAre(testing::_, 3, 4, 0, 0xFFFF, 0, 2));

    struct Broken final : tuva::Implements<tuva::IZephBinarySerializer> {
        tuva::result_t Serialize(tuva::anydescrptr_t, std::uint8_t*, std::uint32_t&) override {
            return tuva::eBufferTooSmall;
        }
    };
    host().locator->AddAll(tuva::Make<Broken>());
    EXPECT_THROW(other.Generate(event, {}, 0), tuva::CheckResultFailedException);
}

TEST(ScrambleTest, DependsOnPositionAndLength) {
    std::uint8_t one[] = {0}, three[] = {0, 0, 0xFF};
    tuva::ScrambleStatisticsBytes(one);
    tuva::ScrambleStatisticsBytes(three);
    EXPECT_THAT(three, ElementsAre(one[0] ^ 2, one[0], one[0] ^ 2 ^ 0xFF));
}

}  // namespace
}  // namespace host
