#include "bl/product_update/error_report.h"

#include "bl/error_reports/error_reports.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"
#include "testing/schedule_test.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"

namespace bl::product_update {

extern const product_platform::LogicRegistryRecord kErrorReport;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

constexpr std::uint32_t kShowSchedule = 0xABB7BF0A;
constexpr char16_t kTemp[] = u"C:\\Temp";

struct Surroundings final
    : tuva::Implements<IBalloonSilentMode, IFullScreenStateInfo, error_reporting::IInstallerLogsReporter> {
    bool IsSilent() override { return silent; }
    result_t GetFullScreenState(bool& state) override { return state = fullScreen, sOk; }
    result_t SendInstallerLogs(bool afterCleanup, std::u16string_view first,
                               std::u16string_view second) override {
        const auto read = [](std::u16string_view path) {
            return path.empty() ? "none" : winapi::Machine::Current().files().Read(path);
        };
        sent.push_back((afterCleanup ? "cleanup: " : "update: ") + read(first) + ", " + read(second));
        return sOk;
    }

    bool silent = false, fullScreen = false;
    std::vector<std::string> sent;
};

struct Ui final : tuva::Implements<IErrorReportEvents> {
    result_t OnErrorReportCreated(ErrorReportType, std::u16string_view logsFolder) override {
        return folders.emplace_back(logsFolder), sOk;
    }
    std::vector<string16_t> folders;
};

struct ErrorReportTest : vesp::ScheduleTest {
    ErrorReportTest() {
        environment->Set(u"Temp", kTemp);
        Put<IBalloonSilentMode>(around);
        Put<IFullScreenStateInfo>(around);
        Put<error_reporting::IInstallerLogsReporter>(around);
        Register(kErrorReport);
    }

    // Deletes the logs afterwards, as an installation does.
    void Start(std::initializer_list<const char16_t*> names, ErrorReportType type = ErrorReportType::Update) {
        tuva::vector_t<string16_t> logs;
        for (const std::u16string name : names) {
            logs.push_back(string16_t(u"C:\\Logs\\") + string16_t(name));
            machine.files().Write(logs.back(), tuva::text::Utf16ToUtf8(name));
        }
        EXPECT_EQ(Get<IErrorReportStarter>()->StartErrorReport(logs, type), sOk);
        for (const string16_t& log : logs) std::filesystem::remove(machine.files().NativePath(log));
    }
    void Connect() { Subscribe<IErrorReportEvents>(ui.get()); }
    std::size_t CountCopies() {
        const auto temp = machine.files().NativePath(kTemp);
        if (!std::filesystem::exists(temp)) return 0;
        return std::distance(std::filesystem::directory_iterator(temp), {});
    }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
    const tuva::InterfacePtr<Ui> ui = tuva::Make<Ui>();
};

TEST_F(ErrorReportTest, AsksTheUserBeforeSendingLogs) {
    Start({u"setup.log", u"system.txt", u"more.txt"});
    Settle();
    EXPECT_EQ(DueIn(kShowSchedule), std::nullopt);  // there is no user interface yet
    Connect();
    EXPECT_EQ(DueIn(kShowSchedule), 1min);
    Start({u"other.log"});  // ignored while the first report is pending

    Advance(1min);
    ASSERT_EQ(ui->folders.size(), 1);
    EXPECT_TRUE(machine.files().Exists(ui->folders[0] + u"\\more.txt"));
    EXPECT_EQ(Get<IErrorReport>()->Send(), sOk);
    EXPECT_EQ(CountCopies(), 0);

    Start({u"only.log"}, ErrorReportType::Cleanup);
    Advance(1min);
    EXPECT_EQ(Get<IErrorReport>()->Send(), sOk);
    EXPECT_THAT(around->sent, ElementsAre("update: setup.log, system.txt", "cleanup: only.log, none"));
}

TEST_F(ErrorReportTest, WaitsUntilSilentAndFullScreenModesEnd) {
    around->silent = around->fullScreen = true;
    Connect();
    Start({u"setup.log"});
    Advance(1min);
    Fire(&IShouldShowNotificationsEvent::OnShouldShowNotifications, true);
    EXPECT_THAT(ui->folders, IsEmpty());
    Fire(&IFullScreenStateEvent::OnFullScreenState, false);
    EXPECT_EQ(ui->folders.size(), 1);

    EXPECT_EQ(Get<IErrorReport>()->Cancel(), sOk);
    EXPECT_EQ(Get<IErrorReport>()->Send(), sOk);  // too late
    EXPECT_THAT(around->sent, IsEmpty());
    EXPECT_EQ(CountCopies(), 0);
}

TEST_F(ErrorReportTest, CancelsTheReportWhenALogCannotBeCopied) {
    Connect();
    machine.Fail("CopyFileW", {.error = 5, .call = 2});
    Start({u"setup.log", u"system.txt"});
    EXPECT_EQ(CountCopies(), 0);
    Advance(1min);
    EXPECT_THAT(ui->folders, IsEmpty());

    Start({u"setup.log"});
    Advance(1min);
    EXPECT_EQ(ui->folders.size(), 1);
}

TEST_F(ErrorReportTest, ResumesPendingReportsAfterARestart) {
    Connect();
    Start({u"setup.log"});
    Restart();  // while the schedule is set
    Get<IErrorReport>();
    Advance(1min);
    EXPECT_THAT(ui->folders, IsEmpty());
    Connect();
    Advance(1min);
    EXPECT_EQ(ui->folders.size(), 1);

    Restart();  // this also closes the question
    Get<IErrorReport>();
    EXPECT_EQ(CountCopies(), 0);
    Connect();
    Start({u"next.log"});
    Advance(1min);
    EXPECT_EQ(ui->folders.size(), 2);
}

TEST_F(ErrorReportTest, IgnoresInvalidStoredValues) {
    machine.files().Write(u"C:\\Documents\\letter.txt", "Dear all");
    Store("ErrorReport", "State", std::uint32_t{40});
    Store("ErrorReport", "LogsFolderPath", string16_t(u"C:\\Documents"));
    Connect();
    Start({u"setup.log"});
    Advance(1min);
    EXPECT_EQ(ui->folders.size(), 1);
    EXPECT_TRUE(machine.files().Exists(u"C:\\Documents\\letter.txt"));
}

}  // namespace
}  // namespace bl::product_update
