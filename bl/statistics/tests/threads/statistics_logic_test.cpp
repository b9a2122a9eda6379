#include <thread>

#include "bl/core/message_dispatcher.h"
#include "bl/core/product_sync_data.h"
#include "bl/error_reports/dump_events.h"
#include "bl/notifications/product_states.h"
#include "bl/statistics/browser_statistics.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/legacy_events.h"
#include "bl/updater/update_state.h"
#include "fake_product.h"
#include "host/statistics/url_bases.h"
#include "ostrel/records/profile.h"
#include "scrub_url.h"
#include "statistics_fixture.h"
#include "testing/fake_feature_usage.h"
#include "tuva/host/bases_info.h"
#include "tuva/text.h"
#include "winapi/machine/registry.h"

namespace bl::statistics {

extern const LogicRegistryRecord kStatisticsLogic;

namespace {

using namespace std::chrono_literals;
using error_reporting::IErrorReportingEvents;
using testing::Not;
using tuva::DateTime;

constexpr std::uint32_t kFirstScan = 0xA30BC22A;
constexpr std::uint32_t kFetched = 0x5915EB7F, kServerDate = 0xD3E715A6, kEnded = 0x4EACFFB5,
                        kRebuilt = 0x53F2C66C;

struct Neighbours final : tuva::Implements<IUpdateState, IProductStateProvider, tuva::IAVBasesInfoProvider2> {
    bool IsLastUpdateFailed() override { return false; }
    DateTime GetLastUpdateTime() override { return updated; }
    bool IsUpdateRunning() override { return false; }
    void SetUpdateRunning(bool) override {}
    result_t GetStates(tuva::vector_t<tuva::string8_t>& names) override { return names = states, sOk; }
    result_t IsStateSet(std::string_view, bool&) override { return tuva::eNotImplemented; }
    result_t GetBasesInfo(tuva::BasesInfo& info) override { return info.date = DateTime(77), sOk; }

    DateTime updated = DateTime::Invalid();
    tuva::vector_t<tuva::string8_t> states;
};

struct StatisticsLogicTest : StatisticsFixture {
    StatisticsLogicTest() {
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", u"UpdateRoot", u"C:\\Updates");
        locator->AddAll(tuva::Make<FakeProduct>());
        locator->AddAll(bases);
        Put<IUpdateState>(neighbours);
        Put<IProductStateProvider>(neighbours);
        Put<IFeatureUsageControlFactory>(usage);
        PutEvents<ILegacyEventSinkStubEvents>();
        PutEvents<IErrorReportingEvents>();
        Register(kStatisticsLogic);
    }

    void Start() {
        Fire(&IStartupEvent::OnStartup, true);
        Fire(&IInitFinishedEvent::OnInitFinished);
    }
    template <class Record>
    std::vector<Record> Take() {
        std::vector<Record> records;
        for (const auto& sent : std::exchange(transport->sent, {}))
            records.push_back(tuva::Cast<Record>(sent.record));
        return records;
    }
    // Returns "type system detail info" for each error.
    std::vector<std::string> Errors() {
        std::vector<std::string> lines;
        for (const ProductErrorInfo& record : Take<ProductErrorInfo>()) {
            const ErrorInfo& error = last = record.error_info;
            lines.emplace_back(
                tuva::ToString(error.error_type) + " " + tuva::ToString(error.error_system, {.base = 16}) +
                " " + tuva::ToString(error.error_detail) + " " + tuva::text::Utf16ToUtf8(error.error_info));
        }
        return lines;
    }
    void SetStates(tuva::vector_t<tuva::string8_t> states) {
        neighbours->states = std::move(states);
        Fire(&IProductStateChangedEvent::OnProductStateChanged, ProductStateChange());
    }
    void TellOfProfile(std::u16string_view name, ost::TaskState state) {
        ost::cProfile profile;
        profile.name = name;
        profile.state = state;
        profile.result = 7;
        std::ignore = taskManager->SendMessage(ost::MessageClass::Profiles, ost::kProfileStateChanged,
                                               nullptr, &profile);
    }
    void TellOfUpdate(std::uint32_t event, std::uint32_t code, tuva::string16_t text = {}) {
        const updater::BasesRebuildStatistics message{event, code, std::move(text)};
        Fire(&ILegacyEventSinkStubEvents::OnEvent, LegacyEvent(), LegacyEventData::Of(message));
    }
    void TellOfDump(const tuva::string16_t& process, bool kernel, DateTime time) {
        Fire(&IErrorReportingEvents::OnNewDump, process, tuva::string16_t(u"bad.dll"), kernel, time);
    }

    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
    const InterfacePtr<vesp::FakeFeatureUsage> usage = tuva::Make<vesp::FakeFeatureUsage>();
    const InterfacePtr<host::UrlBases> bases = tuva::Make<host::UrlBases>();
    ErrorInfo last;
};

TEST_F(StatisticsLogicTest, SendsEarlyErrorsAfterTheInitialization) {
    Store("Statistics", "InstalledUpdateDate", tuva::string16_t(u"01012026"));
    const auto sender = Get<IErrorInfoStatisticsSender>();
    EXPECT_EQ(sender->SendErrorInfo({9, 1, 2, u"early"}), tuva::eUnspecifiedError);
    EXPECT_THAT(Errors(), IsEmpty());
    Start();
    EXPECT_THAT(Errors(), ElementsAre("9 1 2 early"));
    EXPECT_EQ(last.root_index_file_name + u" " + last.update_date_local, u"C:\\Updates 01012026");
    EXPECT_EQ(std::pair(last.last_update_time, last.bases_release_date), std::pair(DateTime(), DateTime()));

    neighbours->updated = DateTime(55);
    Put<tuva::IAVBasesInfoProvider2>(neighbours);
    EXPECT_EQ(Get<ISafeBrowserStatistics>()->SendSafeBankingError(0xAB, 3), sOk);
    EXPECT_THAT(Errors(), ElementsAre("6 ab 3 "));
    EXPECT_EQ(std::pair(last.last_update_time, last.bases_release_date),
              std::pair(DateTime(55), DateTime(77)));
    EXPECT_THAT(Traces(),
                HasSubstr("SafeBanking error code (0x000000ab) and detail (3) was sent. Status: 0x00000001"));

    transport->refused = {u"ErrorWatch"};
    EXPECT_EQ(sender->SendErrorInfo({}), tuva::eNotSupported);
}

TEST_F(StatisticsLogicTest, ReportsNewStatesFromTheFirstScanOn) {
    Start();
    SetStates({"Old", "AntiSpamNeedTraining", "TasksNotRunning"});
    Advance(299s);
    EXPECT_THAT(Errors(), IsEmpty());
    Advance(1s);
    EXPECT_THAT(Errors(), ElementsAre("1 0 0 Old", "1 0 0 TasksNotRunning"));
    SetStates({"New", "Old"});
    SetStates({"New"});
    SetStates({"New", "Old"});
    EXPECT_THAT(Errors(), ElementsAre("1 0 0 New", "1 0 0 Old"));
}

TEST_F(StatisticsLogicTest, DoesNotReportProtectionThatIsStarting) {
    Start();
    Advance(300s);
    const auto listening = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Listening, MessageDispatcher::Target::TaskManager,
        ost::MessageClass::Profiles, [&](const ost::Message& message) {
            if (ost::Cast<ost::cProfileBase>(message.record())->state == ost::TaskState::Starting)
                SetStates({"ProtectionNotRunning"});
            return ost::sOk;
        });
    ASSERT_EQ(taskManager->SetProfileState("Protection", ost::TaskRequest::Start, nullptr, 0, 0), ost::sOk);
    EXPECT_THAT(Traces(), HasSubstr("ProcessProductStates: state ProtectionNotRunning is filtered out"));
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(StatisticsLogicTest, ReportsAFailedTaskOnceUntilItRunsAgain) {
    using enum ost::TaskState;
    Start();
    for (const auto state : {Failed, Starting, Failed, Running, Stopped, Failed})
        TellOfProfile(u"Updater", state);
    EXPECT_THAT(Errors(), ElementsAre("4 0 7 Updater", "4 0 7 Updater"));
    EXPECT_EQ(DueIn(kFirstScan), 300s);
    TellOfProfile(u"Protection", Running);
    EXPECT_EQ(DueIn(kFirstScan), 5s);
}

TEST_F(StatisticsLogicTest, ReportsUpdaterErrorsWithTheUpdaterDates) {
    Start();
    TellOfUpdate(kFetched, 0, u"forgotten");
    TellOfUpdate(kServerDate, 0, u"server");
    TellOfUpdate(kServerDate, 0, u"\xD800");
    TellOfUpdate(kRebuilt, 0x85DC0006);
    TellOfUpdate(kEnded, 0x85DC0007);
    EXPECT_THAT(Errors(), ElementsAre("5 85dc0006 0 "));
    EXPECT_EQ(last.update_date_server, u"server");
    EXPECT_THAT(Traces(), HasSubstr("Updater error code (0x85dc0007) was not found in the set for sending"));

    TellOfUpdate(kFetched, 0, u"fetched");
    TellOfUpdate(kEnded, 0x05DCFF00);
    EXPECT_THAT(Errors(), ElementsAre("5 5dcff00 0 "));
    EXPECT_EQ(last.update_date_local + last.update_date_server, u"");
    EXPECT_EQ(Stored<tuva::string16_t>("Statistics", "InstalledUpdateDate"), u"fetched");

    ost::cBLSettings off;
    off.sendUpdaterErrorCodes = 0;
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, ost::cBLSettings(), off);
    TellOfUpdate(kEnded, 0x05DCFF00);
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(StatisticsLogicTest, AllowsDateChangesWhileErrorsAreSent) {
    Start();
    const auto sender = Get<IErrorInfoStatisticsSender>();
    const std::jthread updater([&] {
        for (int i = 0; i < 50; ++i) TellOfUpdate(kServerDate, 0, tuva::string16_t(i, u'1'));
    });
    for (int i = 0; i < 50; ++i) EXPECT_EQ(sender->SendErrorInfo({}), sOk);
}

TEST_F(StatisticsLogicTest, ReportsDumpsUntilADayAfterTheUpdate) {
    constexpr std::uint64_t kDay = 864'000'000'000;
    const std::uint64_t now = DateTime::Now().ticks();
    Start();
    TellOfDump(u"never updated", false, DateTime(now));
    neighbours->updated = DateTime(now);
    TellOfDump(u"too late", false, DateTime(now + kDay + 1));
    TellOfDump(u"no time", false, DateTime::Invalid());
    TellOfDump(u"no text \xDC00", false, DateTime(now));
    TellOfDump(u"C:\\Users\\Ann/last.exe", false, DateTime(now + kDay));
    TellOfDump(u"C:before.exe", true, DateTime(now - 9 * kDay));

    const auto dumps = Take<ProductDumpInfo>();
    ASSERT_EQ(dumps.size(), 2u);
    EXPECT_THAT(dumps[0].dump_info, testing::FieldsAre(2, u"C:\\Updates", u"", u"last.exe", u"bad.dll",
                                                       DateTime(now), DateTime(now + kDay)));
    EXPECT_EQ(dumps[1].dump_info.dump_type, 1u);
    EXPECT_EQ(dumps[1].dump_info.fault_process_name, u"before.exe");
}

TEST_F(StatisticsLogicTest, RemovesScheduleAndSubscriptionsAtTheStop) {
    neighbours->updated = DateTime::Now();
    Start();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(DueIn(kFirstScan), std::nullopt);
    TellOfDump(u"a.exe", false, DateTime::Now());
    TellOfUpdate(kEnded, 0x05DCFF00);
    EXPECT_THAT(transport->sent, IsEmpty());
}

TEST(ScrubUrlTest, KeepsSchemeHostPortAndPath) {
    const std::pair<const char*, const char16_t*> cases[] = {
        {"", u""},
        {"https://ann:secret@Bank.example:8443/a/b?pin=1#top", u"https://Bank.example:8443/a/b"},
        {"ann:secret@bank.example/?pin=1", u"bank.example"},
        {"http://[::1]:80/ü", u"http://[::1]:80/ü"},
        {"FILE:///C:/a@2.png?x", u"FILE:///C:/a@2.png"},
        {"file:////server/a", u"file:////server/a"},
        {"mailto:ann@bank.example?subject=pin", u"mailto:ann@bank.example"},
        {"blob:https://bank.example/1", u"blob:https://bank.example/1"},
    };
    for (const auto& [url, scrubbed] : cases) EXPECT_EQ(ScrubUrl(url), scrubbed) << url;
    for (const char* url : {"https://", "https://?pin=1", "http://[::1", "https://ann:se/cret@bank.example",
                            "https:ann:secret@bank.example", "//ann:secret@bank.example",
                            "blob:https://ann:secret@bank.example/1", "http://bank.example/\xFF"})
        EXPECT_ANY_THROW(ScrubUrl(url)) << url;
}

TEST_F(StatisticsLogicTest, PassesWholeUrlsOnlyToTheBases) {
    const auto browser = Get<ISafeBrowserStatistics>();
    bases->Set({"https://ann:Secret@bank.example/In?Secret"});
    const char* const url = "HTTPS://ann:Secret@Bank.example/In?Secret#top";
    EXPECT_EQ(browser->SendUserUrlChange(url, 4, 5), sOk);
    EXPECT_EQ(browser->SendUserUrlChangeWithReferer("http://a.example/?Secret", url, 6, false, false), sOk);
    EXPECT_TRUE(
        Failed(browser->SendUserUrlChangeWithReferer(url, "http://:Secret@a.example", 6, true, true)));
    EXPECT_THAT(Take<UserUrlChange>(),
                ElementsAre(testing::FieldsAre(u"HTTPS://Bank.example/In", 4, 5, true, 0, true, u""),
                            testing::FieldsAre(u"http://a.example", 1, 6, false, 1, false,
                                               u"HTTPS://Bank.example/In")));

    EXPECT_EQ(browser->SendSafeBrowserLaunch(
                  {url, "http://a.example/?Secret", u"from", u"safe", true, 20, -1, false}),
              sOk);
    EXPECT_TRUE(Failed(browser->SendSafeBrowserLaunch({.url = "http://:Secret@a.example"})));
    EXPECT_EQ(transport->sent.at(0).stream, u"0x43def103");
    EXPECT_THAT(Take<SafeBrowserLaunch>(),
                ElementsAre(testing::FieldsAre(true, 20, u"from", u"safe", 2, 0xFFFFFFFF, 0,
                                               u"HTTPS://Bank.example/In", u"http://a.example", false)));
    EXPECT_THAT(Traces(),
                testing::AllOf(
                    HasSubstr("statistics; url HTTPS://Bank.example/In referer: http://a.example isTrusted"),
                    Not(HasSubstr("Secret"))));
}

TEST_F(StatisticsLogicTest, RecordsUsageEvenIfTheStreamIsNotWanted) {
    const auto password = Get<IPasswordEventStatistics>();
    EXPECT_EQ(password->SendPasswordEvent(3), sOk);
    EXPECT_THAT(Take<PasswordEvent>(), ElementsAre(testing::FieldsAre(3)));
    transport->answer = [] { return tuva::eNetworkError; };
    EXPECT_EQ(password->SendPasswordEvent(3), tuva::eNetworkError);
    transport->refused = {u"0x664c7d47", u"0x43def103"};
    EXPECT_EQ(password->SendPasswordEvent(3), sOk);

    const auto browser = Get<ISafeBrowserStatistics>();
    EXPECT_EQ(browser->OnSafeBrowserLaunchRequestFromExtension(), sOk);
    for (const int result : {0, -1}) EXPECT_EQ(browser->SendSafeBrowserLaunch({.launchResult = result}), sOk);
    EXPECT_TRUE(Failed(browser->SendSafeBrowserLaunch({.url = "http://:80"})));
    std::vector<std::string> events;
    for (const auto& event : usage->Take())
        events.emplace_back(
            tuva::text::Utf16ToUtf8(event.feature + u" " + event.first + u" " + event.second + u" ") +
            tuva::Cast<SafeBrowserFunnel>(event.data).funnel);
    EXPECT_THAT(events, ElementsAre("Coffrel 5 2 SafeBrowserLaunchRequestfromExtension",
                                    "Coffrel 5 2 LaunchSucceeded", "Coffrel 5 3 LaunchFailed",
                                    "Coffrel 5 2 LaunchSucceeded"));
}

}  // namespace
}  // namespace bl::statistics
