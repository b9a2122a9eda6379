// Tests of three small logics for diagnostics.
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/updater/updater_events.h"
#include "testing/logic_test.h"
#include "tuva/host/page_heap.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kFlushReportdb, kHungDetectorStatSender,
    kTraceDataDirectoryContents;

namespace {

using namespace product_platform;
using testing::HasSubstr;
using testing::Not;
using tuva::result_t;

struct Maker final : tuva::Implements<statistics::IErrorInfoStatisticsSender, tuva::IPageHeapControl> {
    result_t SendErrorInfo(const statistics::ErrorInfo& error) override {
        EXPECT_EQ(error.error_type, 1);
        EXPECT_EQ(error.error_system, 0x80000221);
        EXPECT_EQ(error.error_info, u"ProcessHang");
        return ++errors == 1 ? tuva::eUnexpected : tuva::sOk;
    }
    result_t SetPageHeap(std::uint32_t, std::uint32_t) override { return tuva::eUnexpected; }
    result_t OnDiagnosticEvent(std::uint32_t event) override { return events.push_back(event), tuva::sOk; }

    int errors = 0;
    std::vector<std::uint32_t> events;
};

struct DiagnosticsTest : vesp::LogicTest {
    const tuva::InterfacePtr<Maker> maker = tuva::Make<Maker>();
};

TEST_F(DiagnosticsTest, ReportsAHangUntilSendingSucceeds) {
    Put<statistics::IErrorInfoStatisticsSender>(maker);
    Register(kHungDetectorStatSender);
    machine.registry().SetNumber(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data",
                                 u"IsNeedToSendHungDetectorStat", 1);
    for (const int sent : {1, 2, 2}) {
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Restart();
        EXPECT_EQ(maker->errors, sent);
    }
}

TEST_F(DiagnosticsTest, FlushesReportsAtStartsUpdatesAndStops) {
    int flushes = 0;
    onMessage = [&](ost::MessageClass messageClass, ost::MessageId id) {
        flushes += messageClass == ost::MessageClass{0x828F2F82} && id == ost::MessageId{0x6D649E90};
        return tuva::sOk;
    };
    PutEvents<::updater::IUpdateProcessEvents>();
    Register(kFlushReportdb);
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason{});
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Fire(&::updater::IUpdateProcessEvents::OnUpdateStarted);
    Fire(&::updater::IUpdateProcessEvents::OnUpdateFinished, true);
    Fire(&IGoingToStopEvent::OnGoingToStop);  // flushes, because the diagnostic mode is unknown
    Stop();
    EXPECT_EQ(flushes, 4);
}

TEST_F(DiagnosticsTest, TracesMissingFiles) {
    Put<tuva::IPageHeapControl>(maker);
    Register(kTraceDataDirectoryContents);
    const auto traces = [&] {
        const std::size_t before = Traces().size();
        Fire(&IProductReadyEvent::OnProductReady);
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        return Traces().substr(before);
    };
    EXPECT_THAT(traces(), AllOf(HasSubstr("Failed to get path"), Not(HasSubstr("*.xml"))));

    environment->Set(u"Bases", u"C:\\Bases");
    environment->Set(u"DataFolder", u"C:\\Data");
    machine.files().MakeFolder(u"C:\\Bases");
    EXPECT_THAT(traces(), AllOf(HasSubstr("AV bases directory \"C:\\Bases\" is empty"),
                                HasSubstr("C:\\Bases has no *.xml files"), Not(HasSubstr("not exist"))));

    environment->Set(u"ZephConfigFileName", u"zeph.xml");
    machine.files().Write(u"C:\\Bases\\base.dat", "");
    EXPECT_THAT(traces(), AllOf(Not(HasSubstr("is empty")), HasSubstr("*.xml"), HasSubstr("0 not exist")));

    machine.files().Write(u"C:\\Bases\\index.xml", "");
    machine.files().Write(u"C:\\Data\\ushata.xms", "");
    EXPECT_EQ(traces(), "");
    EXPECT_THAT(maker->events, testing::ElementsAre(0, 0));
}

}  // namespace
}  // namespace bl::system
