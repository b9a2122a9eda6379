/*
 * Checks the component that finds, offers and removes crash reports, from the calls of its
 * interfaces to the files in the log folder. Requests return at once and are answered later
 * through a listener, which records what it hears as lines of text. Check and List therefore make
 * a request, let the work settle and then take these lines. Time is simulated, so schedules,
 * retention periods and waits are driven by advancing the clock. Some tests restart or initialize
 * the component again, as settings are taken over then and subscriptions have to be renewed.
 */
#include "report_folders.h"
#include "reporting_fixture.h"

namespace bl::error_reports {
namespace {

// Identifies the scheduled removal, whose next run the tests ask for.
constexpr std::uint32_t kRemoveOldFiles = 0x938F52BC;

struct ErrorReportingTest : ReportingTest {
    ErrorReportingTest() { Listen(); }
    void Listen() { tuva::Check(Get<IErrorReportingEventsSubscription>()->Subscribe(listener.get())); }

    // The comma runs Settle before the lines are taken. Without it the answer might not have
    // arrived yet.
    Lines Check() {
        EXPECT_EQ(Get<IErrorReports>()->CheckNewDumps(listener.get()), tuva::sOk);
        return Settle(), listener->Take();
    }
    Lines List() {
        EXPECT_EQ(Get<IErrorReports>()->GetReportFiles(listener.get()), tuva::sOk);
        return Settle(), listener->Take();
    }
    // The listing leaves out symbolic links, so their absence here doesn't prove that they were
    // deleted.
    static Lines OnDisk() {
        Lines names;
        for (const string16_t& path : FindFiles(u"C:\\Logs", {u"*"}))
            names.emplace_back(tuva::text::Utf16ToUtf8(tuva::filesystem::GetFileName(path)));
        return names;
    }
    // A share mode of 0 keeps others from opening the file until the returned handle is destroyed,
    // so the caller has to keep it.
    static tuva::windows::Handle Lock(std::string_view name) {
        return tuva::windows::Handle(winapi::CreateFileW(InLogs(name).c_str(), winapi::GENERIC_WRITE, 0,
                                                         nullptr, winapi::OPEN_EXISTING, 0, {}));
    }
};

TEST_F(ErrorReportingTest, AnnouncesACrashOnceButOffersItsFilesUntilShown) {
    EXPECT_THAT(Check(), ElementsAre("checked 0"));
    PutFile(InLogs("qmx.exe.12.dmp"));
    // The length is given because the text contains a null character, which would end it early.
    // The first line is cut there to "qmx.exe", and the byte E4, which isn't valid UTF-8 here, is
    // read as U+00E4.
    Disk().Write(InLogs("qmx.exe.12.dmp.stat"),
                 std::string("qmx.exe\0x\r\n\xE4.dll\r\n", 18) + std::string(9000, 'x'));
    PutFile(InLogs(Named("12.SRV.log")));
    PutFile(InLogs(Named("99.GUI.log")));
    // The raw dump gets its full name during the check, with the process id 12 padded to 012.
    const std::string dump = Named("012.WER.full.dmp");
    EXPECT_THAT(Check(), ElementsAre("qmx.exe/\u00E4.dll", "checked 1", "kind 0", dump, Named("12.SRV.log")));
    // The crash itself isn't announced again, but its files are offered until they are marked as
    // shown. The GUI trace is left out, since it is from another process and no older than the
    // dump.
    EXPECT_THAT(Check(), ElementsAre("checked 1", "kind 0", dump, Named("12.SRV.log")));

    // The time of marking has to be later than that of the files, or they would still count as
    // new.
    Advance(1s);
    EXPECT_EQ(Get<IErrorReports>()->MarkReportFilesShown(), tuva::sOk);
    EXPECT_EQ(Stored<tuva::DateTime>("ErrorReportingLogic", "LastShownReportFilesDateTime"),
              tuva::DateTime::Now());
    Restart();
    Initialize();
    Listen();
    EXPECT_THAT(Check(), ElementsAre("checked 0"));
    EXPECT_THAT(List(), testing::Contains(dump));
    // The stored time now lies in the future. It must not hide dumps, so they are offered again.
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(1h).count());
    EXPECT_THAT(Check(), testing::Contains("checked 1"));
}

TEST_F(ErrorReportingTest, CallsWaitingCallbacksInOrderUntilOneFails) {
    PutFile(InLogs(Named("12.SRV.dmp")));
    const auto reports = Get<IErrorReports>();
    const auto skipped = tuva::Make<Listener>(), failing = tuva::Make<Listener>();
    for (bool* const reason : {&neighbours->silent, &neighbours->initMode}) {
        *reason = true;
        // In both modes the request is declined at once, and its callback isn't kept for later.
        EXPECT_EQ(reports->CheckNewDumps(skipped.get()), tuva::sFalse);
        *reason = false;
    }
    // With schedules disabled the next three requests wait together, so their order can be
    // observed.
    framework->EnableSchedules(false);
    EXPECT_EQ(reports->CheckNewDumps(listener.get()), tuva::sOk);
    failing->answer = tuva::eUnexpected;
    EXPECT_EQ(reports->CheckNewDumps(failing.get()), tuva::sOk);
    EXPECT_EQ(reports->CheckNewDumps(skipped.get()), tuva::sOk);

    Settle();
    EXPECT_THAT(listener->Take(), ElementsAre("checked 1", "kind 0", Named("12.SRV.dmp")));
    // The failure of this callback ends the round, so the one after it hears nothing.
    EXPECT_THAT(failing->Take(), ElementsAre("kind 0", Named("12.SRV.dmp")));
    EXPECT_THAT(skipped->Take(), ElementsAre());
}

// A dump counts as a quarter of its size. After 600 MiB, a further 424 would reach 1024 MiB
// exactly and is refused, while 300 gives 900 and fits. The archive is offered although even a
// quarter of it, 512 MiB, would go beyond the limit.
TEST_F(ErrorReportingTest, LimitsOfferedDumpsToAGibibyte) {
    PutFile(InLogs(Named("1.SRV.dmp")), 4 * 600 * kMiB);
    PutFile(InLogs(Named("2.SRV.dmp")), 4 * 424 * kMiB);
    PutFile(InLogs(Named("3.SRV.dmp")), 4 * 300 * kMiB);
    PutFile(InLogs("VESP.dump.zip"), 2048 * kMiB);
    PutFile(InLogs("VESP.dumpwriter.log"), 0);
    EXPECT_THAT(Check(), ElementsAre("checked 1", "kind 0", Named("1.SRV.dmp"), Named("3.SRV.dmp"),
                                     "VESP.dump.zip", "VESP.dumpwriter.log"));
    EXPECT_THAT(Traces(), HasSubstr("2.SRV.dmp skipped because already collected info exceeds limits"));
}

TEST_F(ErrorReportingTest, FindsSystemDumpsWithTheDumpWriterLibrary) {
    CrashTheSystem();
    // The system has crashed already, but without the library its dumps aren't found.
    EXPECT_THAT(Check(), ElementsAre("checked 0"));
    LoadDumpWriter();
    PutFile(InLogs("qmx.exe.1234.dmp"));
    EXPECT_THAT(Check(), ElementsAre("made.exe/made.dll", "kernel /", "kernel /", "checked 1", "kind 0",
                                     Named("1234.WER.full.dmp"), "ours.DMP", "MEMORY.DMP"));
    // An unreadable folder of small dumps costs only the dump in it. The full memory dump is still
    // listed.
    Disk().SetSecurity(u"C:\\Windows\\Minidump", {.hasDacl = true});
    EXPECT_THAT(List(), ElementsAre("kind 1", Named("1234.WER.full.dmp"), "MEMORY.DMP"));
    settings.collectSystemDumps = false;
    Initialize();
    EXPECT_THAT(List(), ElementsAre("kind 1", Named("1234.WER.full.dmp")));
}

TEST_F(ErrorReportingTest, ListsOnlyFilesThatAreLargeAndRecentEnough) {
    // The limits are inclusive: a dump needs 1024 bytes and a trace needs one.
    PutFile(InLogs(Named("1.SRV.dmp")), 1023);
    PutFile(InLogs(Named("2.SRV.dmp")), 1024, 48h);
    PutFile(InLogs(Named("3.SRV.log")), 0);
    PutFile(InLogs(Named("4.SRV.log")), 1, 48h + 1s);
    EXPECT_THAT(List(), ElementsAre("kind 1", Named("2.SRV.dmp"), Named("4.SRV.log")));

    Set(u"InstallDate", tuva::ToString16(tuva::DateTime::Now().ToEpochSeconds()));
    // Two days are exactly 48 hours, so the file of that age stays and the one a second older
    // goes.
    settings.retentionDays = 2;
    Initialize();
    EXPECT_THAT(List(), ElementsAre("kind 1", Named("2.SRV.dmp")));
    // The largest value must not overflow when days are converted to a time. The three lines are
    // the kind and the two files from the first list.
    settings.retentionDays = 0xFFFFFFFF;
    Initialize();
    EXPECT_THAT(List(), testing::SizeIs(3));
    // If the date can't be read as a number, the listener isn't called at all.
    Set(u"InstallDate", u"yesterday");
    EXPECT_THAT(List(), ElementsAre());
}

TEST_F(ErrorReportingTest, IgnoresLinksAndDamagedFilesInTheDumpFolder) {
    Disk().Write(u"C:\\Secret\\s", "first\nsecond\n" + std::string(2000, 'x'));
    PutFile(InLogs(Named("1.SRV.dmp")));
    // The statistics are a link, so their lines must not be announced, while the dump itself is
    // still offered.
    PutLink(InLogs(Named("1.SRV.dmp.stat")), u"C:\\Secret\\s");
    PutLink(InLogs(Named("2.SRV.dmp")), u"C:\\Secret\\s");
    PutLink(InLogs(Named("3.SRV.dmp")), u"C:\\Secret");
    PutSecondName(InLogs("qmx.exe.4.dmp"), u"C:\\Secret\\s");
    PutFile(InLogs("qmx.exe.5.dmp"));
    // A dump that is still open can't be renamed, so it is offered under its raw name.
    const auto beingWritten = Lock("qmx.exe.5.dmp");
    PutFile(InLogs(Named("6.SRV.dmp")));
    // The file disappears while the folder is being listed, which must not spoil the rest.
    machine.Before("FindNextFileW",
                   [] { std::filesystem::remove(Disk().NativePath(InLogs(Named("6.SRV.dmp")))); });
    PutFile(InLogs(Named("7.SRV.dmp")));
    // Only the first of the two lines has an end, so there is nothing to announce.
    Disk().Write(InLogs(Named("7.SRV.dmp.stat")), "no end\n" + std::string(9000, 'x'));
    PutFile(InLogs("VESP" + std::string(250, '1')));

    EXPECT_THAT(Check(),
                ElementsAre("checked 1", "kind 0", "qmx.exe.5.dmp", Named("1.SRV.dmp"), Named("7.SRV.dmp")));
    // sFalse reports that some files remain: the hard link is refused and the open dump is locked.
    // The very long name isn't recognised as a report, so it isn't touched.
    EXPECT_EQ(Get<IErrorReports>()->RemoveReportFiles(~0u), tuva::sFalse);
    EXPECT_THAT(OnDisk(), ElementsAre("qmx.exe.4.dmp", "qmx.exe.5.dmp", "VESP" + std::string(250, '1')));

    std::filesystem::remove_all(Disk().NativePath(u"C:\\Logs"));
    PutFile(u"C:\\Secret\\VESP.zip");
    PutLink(u"C:\\Logs", u"C:\\Secret");
    EXPECT_EQ(Get<IErrorReports>()->RemoveReportFiles(~0u), tuva::sOk);
    // The log folder is now a link itself. The link is removed, and both files in its target stay.
    EXPECT_FALSE(Disk().Exists(u"C:\\Logs"));
    EXPECT_THAT(FindFiles(u"C:\\Secret", {u"*"}), testing::SizeIs(2));
}

TEST_F(ErrorReportingTest, RemovesTheSelectedTypesAndAllStatistics) {
    for (const char* end : {"1.SRV.dmp", "2.SRV.dmp.stat", "1.SRV.log"}) PutFile(InLogs(Named(end)));
    // Statistics go along with the selected type, even those whose dump doesn't exist.
    EXPECT_EQ(Get<IErrorReports>()->RemoveReportFiles(report_file_type::Dump), tuva::sOk);
    EXPECT_THAT(OnDisk(), ElementsAre(Named("1.SRV.log")));
}

TEST_F(ErrorReportingTest, RemovesOldFilesAfterTheStartAndThenPeriodically) {
    Set(u"RemoveOldReportFilesBySchedule", u"0");
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_FALSE(DueIn(kRemoveOldFiles));

    Set(u"RemoveOldReportFilesBySchedule", u"1");
    Set(u"RemoveOldReportFilesPeriodDays", u"2");
    // The age limit is seven days, while the setting above is the interval between runs. At the
    // run one minute later, this file is a minute too old, and the next one is exactly seven days
    // old and stays.
    PutFile(InLogs(Named("1.SRV.dmp")), 1, 7 * 24h);
    PutFile(InLogs(Named("2.SRV.log")), 1, 7 * 24h - 1min);
    PutFile(InLogs("TFUINST.1.2.3.4_01.05_09.00_012.SYSINFO.TXT"), 1, 7 * 24h);  // couldn't be sent
    PutFile(InLogs("other.txt"), 1, 30 * 24h);
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Advance(1min);
    EXPECT_THAT(OnDisk(), ElementsAre("other.txt", Named("2.SRV.log")));
    EXPECT_EQ(DueIn(kRemoveOldFiles), 48h);
}

TEST_F(ErrorReportingTest, LimitsAgeAndTotalSizeOfTracesIfConfigured) {
    Set(u"CleanupTraces", u"1");
    Set(u"CleanupTracesTotalSizeLimitGb", u"1");
    // This trace is 24 hours old when the cleanup runs, and goes because of its age: its single
    // byte would still fit.
    PutFile(InLogs(Named("1.SRV.log")), 1, 24h - 1min);
    PutFile(InLogs(Named("2.SRV.log")), 200 * kMiB, 3h);
    PutFile(InLogs(Named("3.SRV.log")), 400 * kMiB, 2h);
    // Sizes are added from the newest trace to the oldest: 700 MiB fits, 400 more would make 1100
    // and is deleted, and 200 more makes 900 and fits. The dump isn't a trace, so neither limit
    // applies to it.
    PutFile(InLogs(Named("4.SRV.log")), 700 * kMiB, 1h);
    PutFile(InLogs(Named("5.SRV.dmp")), 2048, 48h);
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Advance(1min);
    EXPECT_THAT(OnDisk(), ElementsAre(Named("2.SRV.log"), Named("4.SRV.log"), Named("5.SRV.dmp")));

    // A trace that can't be deleted still counts toward the limit.
    PutFile(InLogs(Named("6.SRV.log")), 1024 * kMiB, -24h);
    // Negative ages make these two the newest traces after the next day. The locked one uses up
    // the whole gibibyte, so this single byte is too much.
    PutFile(InLogs(Named("7.SRV.log")), 1, -23h);
    const auto beingWritten = Lock(Named("6.SRV.log"));
    Advance(24h);
    EXPECT_THAT(OnDisk(), ElementsAre(Named("5.SRV.dmp"), Named("6.SRV.log")));
}

TEST_F(ErrorReportingTest, WaitsUpToThreeSecondsForFeedbackTraces) {
    const auto feedback = Get<IFeedbackReports>();
    // Returns how often the folder was listed.
    const auto ask = [&] {
        const auto start = machine.clock().Uptime();
        const int before = machine.Calls("FindFirstFileExW");
        EXPECT_EQ(feedback->GetFeedbackTraces(listener.get()), tuva::sOk);
        // The clock moves in small steps until the answer arrives, so the time that passes shows
        // how long the component waited.
        for (; !listener->HasHeard(); std::this_thread::yield()) machine.clock().Advance(100ms);
        Settle();
        const int looks = machine.Calls("FindFirstFileExW") - before;
        // Each look at the folder comes after a wait of a second, including the first.
        EXPECT_GE(machine.clock().Uptime() - start, looks * 1s);
        return looks;
    };
    // After three looks without a trace, the answer is an empty list and not an error.
    EXPECT_EQ(ask(), 3);
    EXPECT_THAT(listener->Take(), ElementsAre("kind 2"));
    PutFile(InLogs(Named("1.SRV.log")));
    EXPECT_EQ(ask(), 1);
    EXPECT_THAT(listener->Take(), ElementsAre("kind 2", Named("1.SRV.log")));

    // A request that is still waiting when the program stops must be answered too, or its caller
    // would wait in vain.
    EXPECT_EQ(feedback->GetFeedbackTraces(listener.get()), tuva::sOk);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Settle();
    EXPECT_THAT(listener->Take(), testing::Contains("kind 2"));
}

TEST_F(ErrorReportingTest, KeepsSettingsDuringATaskAndAfterAFailedInitialize) {
    PutFile(InLogs("qmx.exe.1234.dmp"));
    PutFile(u"C:\\Windows\\System32\\Own\\own.exe.5.dmp");
    settings.naming = {u"T", u"D", {u"own.exe"}};
    settings.locations = {u"Own"};
    // The settings change in the middle of the listing. The running task goes on with those it
    // started with, so it still finds the dump of qmx.exe under its old naming.
    machine.Before("FindFirstFileExW", [&] { Initialize(); });
    EXPECT_THAT(List(), ElementsAre("kind 1", Named("1234.WER.full.dmp")));

    // An empty location is refused. The settings of the last successful call stay in force, so the
    // next list comes from "Own" and uses the prefix "D".
    settings.locations = {u""};
    EXPECT_TRUE(Failed(Get<IErrorReporting>()->Initialize(&settings)));
    EXPECT_EQ(Get<IErrorReporting>()->Initialize(nullptr), tuva::eInvalidArgument);
    EXPECT_THAT(List(), ElementsAre("kind 1", "D.1.2.3.4_01.05_09.00_005.WER.full.dmp"));
}

}  // namespace
}  // namespace bl::error_reports
