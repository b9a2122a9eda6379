/*
 * Runs whole sends against the fake servers and checks what was uploaded, which result the caller
 * got, and which files remain on the disk. Most tests create files in C:\Logs, pass them in a
 * request through `Send`, and then unpack the recorded uploads. Files disappear after a success
 * and stay after a failure or a cancellation, so tests that send repeatedly either reuse the
 * surviving files or create them again. The tests of cancellation use `Begin` instead, to keep the
 * handle while a server, the tool or a callback holds the send at a known point.
 */
#include <future>

#include "bl/security/secure_desktop.h"
#include "sending_fixture.h"

namespace bl::error_reports {
namespace {

using namespace report_file_type;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::Key;
using testing::Pair;
using testing::SizeIs;
using testing::StartsWith;

// Lies in a folder that the fixture creates, where the user who makes the request may write.
constexpr char16_t kReport[] = u"C:\\Users\\User\\Desktop\\report.zip";
constexpr std::string_view kMetadata = "metadata.json";

TEST_F(SendingTest, SendsACrashWithAllRelatedInformation) {
    Set(u"Data", u"C:\\Data");
    // The database has 9,437,160 bytes and its companion 19. That is enough data for several
    // percentages to be reported between stages 3 and 4, so changing the sizes may change the list
    // expected below.
    Disk().Write(u"C:\\Data\\detects.db", std::string(6 * 0x180000 - 24, 'd'));
    Disk().Write(u"C:\\Data\\detects.db-wal", std::string(16 + 3, 'w'));
    // The dump and the trace are to be packed together, while the third file is an archive already
    // and is uploaded as it is. That makes two uploads. The description isn't ASCII, to show that
    // it reaches the metadata as UTF-8.
    const ErrorReportRequest request{
        .files = {InLogs(Dump, "12.SRV.dmp", "dump"), InLogs(Trace, "12.SRV.log", "trace"),
                  InLogs(ReportArchiveFile, "9.dump.zip", "packed earlier")},
        .shouldSendSystemInfo = true,
        .problemDescription = u"\u00C4"};
    EXPECT_EQ(Send(&IErrorReports::SendReport, request), SendResult::Successful);
    EXPECT_THAT(caller->heard, ElementsAre("stage 2", "5%", "55%", "stage 1", "0%", "stage 3", "55%", "58%",
                                           "61%", "65%", "68%", "75%", "stage 4", "stage 0", "100%"));

    const auto uploads = servers->Uploads();
    ASSERT_THAT(uploads, SizeIs(2));
    EXPECT_EQ(uploads[0].second, "packed earlier");
    // The name in the URL includes the archive's size: 1234 bytes would give an end of
    // ".1234.AB-CD.dump.zip".
    const std::string size = std::to_string(uploads[1].second.size());
    EXPECT_THAT(uploads[1].first, StartsWith("https://dumps/VESP.1.2.3.4_01.05_09.00_"));
    EXPECT_THAT(uploads[1].first, EndsWith("." + size + ".AB-CD.dump.zip"));
    EXPECT_THAT(Unzip(uploads[1].second),
                testing::UnorderedElementsAre(
                    Pair(Named("12.SRV.dmp"), "dump"), Pair(Named("12.SRV.log"), "trace"),
                    Pair("sysinfo.txt", StartsWith("A machine.\r\n<ProductFilesInfo>")), Key("detects.db"),
                    Key("detects.db-wal"),
                    Pair(kMetadata,
                         "{\"problemDescription\":\"\u00C4\",\"problemType\":\"\",\"problemTitle\":\"\"}")));
    // The sent reports are gone, the earlier archive included, but the product's own databases
    // were only copied and must remain.
    EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), IsEmpty());
    EXPECT_THAT(FindFiles(u"C:\\Data", {u"*"}), SizeIs(2));
}

TEST_F(SendingTest, SendsEachKindOfCrashInItsOwnArchive) {
    CrashTheSystem();
    LoadDumpWriter();
    // The trace and the dump writer's log belong to both kinds of crash, so they are expected in
    // the second archive along with MEMORY.DMP.
    const ErrorReportRequest request{
        .files = {InLogs(PerformanceTrace, "1.PERF.FULL.etl"),
                  InLogs(Trace, "1.SRV.log"),
                  InLogs(DumpWriterLog, "x"),
                  {.type = SystemCrashDump, .path = u"C:\\Windows\\MEMORY.DMP"}}};
    // The server records the upload and then rejects it. The send stops there and deletes nothing,
    // so the same request can be sent again.
    servers->uploadStatus = 500;
    EXPECT_EQ(Send(&IErrorReports::SendReport, request), SendResult::CantSendInformationToFTP);
    EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), SizeIs(3));
    EXPECT_TRUE(Disk().Exists(u"C:\\Windows\\MEMORY.DMP"));

    servers->uploadStatus = 200;
    EXPECT_EQ(Send(&IErrorReports::SendReport, request), SendResult::Successful);
    EXPECT_FALSE(Disk().Exists(u"C:\\Windows\\MEMORY.DMP"));
    const auto uploads = servers->Uploads();
    // One rejected upload and two accepted ones. Had the first send gone on to its second archive
    // after the rejection, there would be four.
    ASSERT_THAT(uploads, SizeIs(3));
    EXPECT_THAT(Unzip(uploads[1].second), SizeIs(4));
    EXPECT_THAT(uploads[2].first, StartsWith("https://bsod/"));
    EXPECT_THAT(Unzip(uploads[2].second),
                testing::UnorderedElementsAre(Key("MEMORY.DMP"), Key(Named("1.SRV.log")), Key(Named("x")),
                                              Key(kMetadata)));
}

TEST_F(SendingTest, DeletesFilesOnlyIfSentOrUnwanted) {
    using enum SendResult;
    // In this table, a null `config` means the usual one. The first rows have no usable
    // configuration, the next ones fail while uploading. The last has a valid configuration that
    // names no server for the product: its reports are unwanted, so the send succeeds and deletes
    // them. It must stay last, as the rows share one pair of files.
    const struct {
        const char* config;
        std::uint16_t configStatus;
        result_t upload;
        SendResult result;
    } cases[] = {
        {"<c/>", 404, tuva::sOk, Unknown},
        {"<html><p>", 200, tuva::sOk, Unknown},
        {"", 200, tuva::sOk, Unknown},
        {nullptr, 200, network_services::eCouldntResolveProxy, CantResolveProxy},
        {nullptr, 200, network_services::eProxyConnectNoAuth, ProxyWrongCrendentials},
        {nullptr, 200, network_services::eCouldntConnect, OtherNetworkError},
        {nullptr, 200, tuva::eOperationTimeout, OtherNetworkError},
        {nullptr, 200, tuva::eInvalidArgument, CantSendInformationToFTP},
        {"<c/>", 200, tuva::sOk, Successful},
    };
    const ErrorReportRequest request{.files = {InLogs(Dump, "1.SRV.dmp"), InLogs(Trace, "1.SRV.log")}};
    const std::string usual = servers->config;
    for (const auto& one : cases) {
        servers->config = one.config ? one.config : usual;
        servers->configStatus = one.configStatus;
        servers->uploadFailure = one.upload;
        EXPECT_EQ(Send(&IErrorReports::SendReport, request), one.result) << servers->config;
        // Progress ends at 100% after failures as well, so a progress display can always finish.
        EXPECT_THAT(caller->heard.back(), "100%");
        EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), SizeIs(one.result == Successful ? 0 : 2));
    }
    // No row records an upload: the send ends before it, the fake fails it first, or there is
    // nowhere to send to.
    EXPECT_THAT(servers->Uploads(), IsEmpty());

    // A file that couldn't be read stays, too.
    servers->config = usual;
    // The last row deleted both files, so they are created again.
    InLogs(Dump, "1.SRV.dmp"), InLogs(Trace, "1.SRV.log");
    // Error 32 is a sharing violation, as if another program had the dump open. The send succeeds
    // with the trace alone, and the dump that was left out isn't deleted.
    machine.Fail("CreateFileW", {.error = 32, .about = "1.SRV.dmp"});
    EXPECT_EQ(Send(&IErrorReports::SendReport, request), Successful);
    EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), ElementsAre(request.files[0].path));
}

TEST_F(SendingTest, SendsLargeTracesOnlyInPart) {
    const std::string survived = "Dump on non-critical (continuable) exception successfully created";
    // `long1` ends 20 bytes before the first 64 KiB boundary, so the 65 characters of `survived`
    // that follow it run across that boundary.
    const std::string long1(0x10000 - 20, 'a'), long2(200'000, 'b');
    settings.traceFileChunkingSizeLimit = 100;
    settings.traceFileChunkSize = 40;
    // Hands over the changed limits: traces above 100 bytes are cut into chunks of 40.
    Initialize();
    // Sends a dump and a trace, and returns the trace's parts as the suffix of their name followed
    // by their content. A trace sent whole has no suffix. Both files are created on each call,
    // since the previous success deleted them.
    const auto send = [&](std::string_view dump, std::string_view trace) {
        EXPECT_EQ(Send(&IErrorReports::SendReport,
                       {.files = {InLogs(Dump, dump), InLogs(Trace, "1.SRV.log", trace)}}),
                  SendResult::Successful);
        // Uploads pile up over the test, so the latest is the last one.
        Entries entries = Unzip(servers->Uploads().back().second);
        std::erase_if(entries,
                      [](const auto& entry) { return !entry.first.starts_with(Named("1.SRV.log")); });
        Lines parts;
        for (const auto& [name, content] : entries)
            parts.push_back(name.substr(Named("1.SRV.log").size()) + content);
        return parts;
    };
    // At 99 bytes, the trace is below the limit and stays whole.
    EXPECT_THAT(send("1.SRV.dmp", std::string(99, 'x')), ElementsAre(std::string(99, 'x')));
    // Keeps the first and the last 40 bytes. The final line's text has 66 characters with its line
    // break, so dropping 26 leaves 40.
    EXPECT_THAT(send("1.SRV.dmp", long1 + survived + "\n"),
                ElementsAre(".chunk0" + std::string(40, 'a'), ".chunk1" + (survived + "\n").substr(26)));
    // This dump's name contains an exception code. The line about a survived crash continues in the next
    // block.
    EXPECT_THAT(send("1.SRV.c0000005.dmp", long1 + survived + "!\nshort " + survived + "\n" + long2),
                ElementsAre(".chunk0" + std::string(40, 'a'), ".chunk1" + (survived + "!\n").substr(27),
                            ".chunk2short " + survived + "\n", ".chunk3" + std::string(40, 'b'),
                            ".chunk4" + std::string(40, 'b')));
    // No line tells of a survived crash here, so just the two ends remain, even with an exception
    // code in the dump's name.
    EXPECT_THAT(send("1.SRV.c0000005.dmp", long2),
                ElementsAre(".chunk0" + std::string(40, 'b'), ".chunk1" + std::string(40, 'b')));
    // With 150 bytes and chunks of 1000, the beginning and the end overlap completely. The trace
    // must then appear once, as a single chunk, and not twice.
    settings.traceFileChunkSize = 1000;
    Initialize();
    EXPECT_THAT(send("1.SRV.dmp", std::string(150, 'x')), ElementsAre(".chunk0" + std::string(150, 'x')));
}

TEST_F(SendingTest, SendsTheNewestTracesWithinTheFeedbackBudget) {
    Set(u"BetaFeedbackUploadUrl", u"https://beta");
    tool = [](const winapi::Program&) { return 1; };  // the feedback is sent without system information
    settings.feedbackSizeBudget = 100;
    Initialize();
    const auto aged = [](ReportFileInfo file, int age) {
        // A greater age gives an earlier time: the files below date from seconds 1000, 998 and
        // 999.
        file.modifyTime = tuva::DateTime::FromEpochSeconds(1000 - age);
        return file;
    };
    // Different letters show which end of the file survives the cut.
    const std::string old = std::string(20, 'o') + std::string(30, 'n');
    ErrorReportRequest request{
        .files = {aged(InLogs(Trace, "1.DRV.etl"), 0), aged(InLogs(Trace, "2.SRV.log", old), 2),
                  aged(InLogs(Trace, "3.SRV.log", std::string(70, 'y')), 1)},
        .shouldSendSystemInfo = true,
        .urlOrProblemType = "slow",
        .srfNumberOrTitle = u"It is slow"};
    EXPECT_EQ(Send(&IFeedbackReports::SendFeedback, request), SendResult::Successful);
    const auto [url, archive] = servers->Uploads().at(0);
    EXPECT_THAT(url, testing::AllOf(StartsWith("https://beta/VESP."), EndsWith(".AB-CD.feedback.zip")));
    // The newest log takes 70 of the 100 bytes, and the older one gets the remaining 30, filled
    // from its end. The .etl trace is left out although it is the newest of the three.
    EXPECT_THAT(Unzip(archive),
                ElementsAre(Pair(Named("3.SRV.log"), std::string(70, 'y')),
                            Pair(Named("2.SRV.log.chunk0"), std::string(30, 'n')),
                            Pair(kMetadata, HasSubstr("\"slow\",\"problemTitle\":\"It is slow\""))));

    // An attachment may exceed the budget, but no file can follow it.
    request.files = {aged(InLogs(Dump, "1.SRV.dmp", std::string(101, 'x')), 0),
                     aged(InLogs(Trace, "1.SRV.log"), 1)};
    EXPECT_EQ(Send(&IFeedbackReports::PackFeedback, request, kReport), SendResult::CantCreateZipArchive);
    // The failure leaves no partial archive behind.
    EXPECT_FALSE(Disk().Exists(kReport));
    // An impossible size doesn't bypass the check for free disk space.
    request.files[0].size = ~0ull;
    EXPECT_EQ(Send(&IFeedbackReports::PackFeedback, request, kReport), SendResult::InsufficientDiskSpace);
}

TEST_F(SendingTest, AccessesUnknownFilesWithTheCallersRights) {
    // Grants access to the system account alone, so the requesting user can neither read nor write
    // there.
    const winapi::SecurityInfo closed{.hasDacl = true,
                                      .entries = {{true, 3, winapi::GENERIC_ALL, winapi::kLocalSystem}}};
    // The files are created before the folders are closed. The first has a name that the product
    // would give and is packed although the user can't open it; "other.txt" lies in the same
    // folder without such a name, so the user's rights decide and it is left out.
    const ErrorReportRequest request{.files = {InLogs(Dump, "1.SRV.dmp"),
                                               File(Trace, u"C:\\Secret\\s.txt", "secret"),
                                               File(Trace, u"C:\\Users\\User\\note.txt", "note"),
                                               File(Trace, u"C:\\Manuals\\read.txt", "read"),
                                               File(Dump, u"C:\\Logs\\other.txt", "other")}};
    Disk().SetSecurity(u"C:\\Secret", closed);
    Disk().SetSecurity(u"C:\\Logs", closed);
    Disk().SetSecurity(u"C:\\Manuals",
                       {.hasDacl = true, .entries = {{true, 3, winapi::GENERIC_READ, winapi::kEveryone}}});
    EXPECT_EQ(Send(&IErrorReports::PackReport, request, kReport), SendResult::Successful);
    EXPECT_THAT(Unpack(kReport), testing::UnorderedElementsAre(Key(Named("1.SRV.dmp")), Key("note.txt"),
                                                               Key("read.txt"), Key(kMetadata)));
    // Deleting follows the same rule. The product's dump and the user's note go, while "read.txt"
    // was packed but stays, because the user may only read it.
    EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), ElementsAre(u"C:\\Logs\\other.txt"));
    EXPECT_TRUE(Disk().Exists(u"C:\\Secret\\s.txt"));
    EXPECT_TRUE(Disk().Exists(u"C:\\Manuals\\read.txt"));
    EXPECT_FALSE(Disk().Exists(u"C:\\Users\\User\\note.txt"));
    EXPECT_THAT(servers->Uploads(), IsEmpty());

    // The archive is written with the caller's rights, too.
    EXPECT_EQ(Send(&IErrorReports::PackReport, request, u"C:\\Secret\\s.txt"),
              SendResult::CantCreateZipArchive);
    // Error 5 means access denied. When the product can't take on the user's identity, it must
    // give up rather than write the archive with its own rights. The hook waits for stage 3 so
    // that the earlier steps still work.
    onNote = [&](const std::string& line) {
        if (line == "stage 3") machine.Fail("ImpersonateLoggedOnUser", {.error = 5});
    };
    EXPECT_EQ(Send(&IErrorReports::PackReport, request, kReport), SendResult::CantCreateZipArchive);
    EXPECT_EQ(Disk().Read(u"C:\\Secret\\s.txt"), "secret");
    // The archive of the first, successful call is still there with its four entries: the failed
    // attempt didn't replace it.
    EXPECT_THAT(Unpack(kReport), SizeIs(4));
}

TEST_F(SendingTest, UploadsASupportRequestUnderItsNumber) {
    const auto send = [&](std::string_view url, std::u16string_view number) {
        return Send(&IErrorReports::SendToSupport, {.files = {InLogs(Trace, "1.SRV.log")},
                                                    .urlOrProblemType = tuva::string8_t(url),
                                                    .srfNumberOrTitle = string16_t(number)});
    };
    EXPECT_EQ(send("https://own", u"1-a_b.c/../?\u00E4"), SendResult::Successful);
    Set(u"TechnicalSupportUploadUrl", u"https://support");
    // A configured address takes precedence over the one in the request.
    EXPECT_EQ(send("https://own", u"7"), SendResult::Successful);
    // Dots aren't encoded, so this number would otherwise reach the URL as a step to the parent
    // folder. The call itself fails, which `Begin` turns into an exception, and nothing is
    // uploaded.
    EXPECT_THROW(send("https://own", u".."), tuva::CheckResultFailedException);
    const auto uploads = servers->Uploads();
    ASSERT_THAT(uploads, SizeIs(2));
    EXPECT_THAT(uploads[0].first, StartsWith("https://own/1-a_b.c%2F..%2F%3F%C3%A4/VESP."));
    EXPECT_THAT(uploads[1].first,
                testing::AllOf(StartsWith("https://support/7/VESP."), EndsWith(".AB-CD.log.zip")));
}

TEST_F(SendingTest, RequiresApprovalIfSendingIsProtected) {
    using namespace huxwend_common;
    struct Desktop final : tuva::Implements<secure_desktop::ISecureDesktopController> {
        result_t RequestSecureDesktop(secure_desktop_request_reason reason, secure_desktop_request_mode mode,
                                      const char16_t*, std::int32_t& verdict) override {
            EXPECT_EQ(static_cast<int>(reason), 64);
            EXPECT_EQ(mode, secure_desktop_request_mode::AdminPassword);
            return verdict = answer, tuva::sOk;
        }
        // Here 0 refuses and 1 approves. The test begins with a refusal.
        std::int32_t answer = 0;
    };
    settings.protectSending = true;
    Initialize();
    const auto reports = Get<IErrorReports>();
    caller = tuva::Make<Caller>();
    Handle handle;
    // Comes before the desktop is put in place: if nobody can be asked, the operation is refused.
    // These calls bypass `Begin`, which would throw instead of returning the code.
    EXPECT_TRUE(Failed(reports->PackReport(caller.get(), {}, kReport, handle)))
        << "no secure desktop can ask the user";
    const auto desktop = tuva::Make<Desktop>();
    Put<secure_desktop::ISecureDesktopController>(desktop);
    EXPECT_EQ(reports->SendToSupport(caller.get(), {}, handle), tuva::eAccessDenied);
    // A refused call hands out no handle.
    EXPECT_FALSE(handle);
    desktop->answer = 1;
    EXPECT_EQ(reports->PackReport(caller.get(), {}, kReport, handle), tuva::sOk);
    EXPECT_EQ(caller->Await(), SendResult::Successful);
    // Approval is given by now, so the error comes from the request: a file must have a single
    // type, not a combination.
    EXPECT_EQ(reports->SendReport(caller.get(), {.files = {{.type = Dump | Trace}}}, handle),
              tuva::eInvalidArgument);
    EXPECT_EQ(reports->PackReport(caller.get(), {}, u"", handle), tuva::eInvalidArgument);
}

TEST_F(SendingTest, KeepsReportsIfTheSendIsCanceled) {
    std::atomic<bool> toolRuns = false;
    tool = [&](const winapi::Program&) {
        toolRuns = true;
        // Waits for its own process to end, so the tool runs until the product terminates it.
        winapi::WaitForSingleObject(winapi::GetCurrentProcess(), winapi::INFINITE);
        return 0;
    };
    ErrorReportRequest request{.files = {InLogs(Dump, "1.SRV.dmp"), InLogs(Trace, "1.SRV.log")}};
    enum { Cancel, LetGo, StopTheProductFirst };
    // Three ways to end the send are combined with three places where it can be stuck: fetching
    // the configuration, uploading, and running the tool. The files survive each of the nine
    // rounds, so one request serves them all.
    for (const int end : {Cancel, LetGo, StopTheProductFirst}) {
        for (const auto held : {Servers::Held::All, Servers::Held::Uploads, Servers::Held::Nobody}) {
            // With no server holding back, the tool is what keeps the send busy, so only this
            // round asks for system information.
            request.shouldSendSystemInfo = held == Servers::Held::Nobody;
            servers->Hold(held);
            Handle handle;
            Begin(handle, &IErrorReports::SendReport, request);
            if (request.shouldSendSystemInfo) {
                while (!toolRuns.exchange(false)) std::this_thread::yield();
            } else {
                servers->AwaitHeld();
            }
            // The handle then outlives the product that issued it, and releasing it must still
            // work.
            if (end == StopTheProductFirst) Restart(), Initialize();
            // Ending the send may block until its work has wound down. It therefore runs on
            // another thread, while this one moves the simulated clock on by a second at a time to
            // let waits on that clock elapse.
            auto ending = std::async(std::launch::async,
                                     [&] { end == Cancel ? tuva::Check(handle->Cancel()) : handle.reset(); });
            while (ending.wait_for(1ms) != std::future_status::ready) machine.clock().Advance(1s);
            // Read without waiting: once the handle has been canceled or released, the single
            // result must already have been delivered.
            EXPECT_THAT(caller->results, ElementsAre(SendResult::Canceled));
            EXPECT_EQ(caller->heard.back(), "100%");
            EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), SizeIs(2));
        }
    }
}

TEST_F(SendingTest, LetsACallbackCancelItsOwnSend) {
    const ErrorReportRequest request{.files = {InLogs(Dump, "1.SRV.dmp"), InLogs(Trace, "1.SRV.log")}};
    // The last entry must stay last, because its send succeeds and deletes the files that the
    // rounds share.
    for (const char* when : {"stage 1", "stage 3", "stage 4", "100%"}) {
        Handle handle;
        std::promise<void> begun;
        onNote = [&](const std::string& line) {
            if (line != when) return;
            // The callback may run before `Begin` has filled in the handle. Without this wait, it
            // could reset an empty handle and cancel nothing.
            begun.get_future().wait();
            handle.reset();
        };
        Begin(handle, &IErrorReports::SendReport, request);
        begun.set_value();
        // At 100%, the reports have been sent, so canceling comes too late to change the result or
        // to keep the files.
        const bool late = when == std::string_view("100%");
        EXPECT_EQ(caller->Await(), late ? SendResult::Successful : SendResult::Canceled) << when;
        EXPECT_THAT(FindFiles(u"C:\\Logs", {u"*"}), SizeIs(late ? 0 : 2));
    }
}

TEST_F(SendingTest, SendsInstallerLogsOfOneInstallationAtATime) {
    const auto reports = Get<IInstallerLogsReporter>();
    Disk().Write(u"C:\\Setup\\mini.log", "mini");
    Disk().Write(u"C:\\Setup\\info.txt", "info");
    // No call passes this log. It is expected in the archive because it lies in the folder for
    // logs.
    Disk().Write(u"C:\\Logs\\vx-setup1.log", "setup");
    servers->config =
        R"(<c><Product name="VESP"><Report type="setup"><s url="https://tfu/" chance="1"/></Report></Product></c>)";
    // A missing log is reported by the call itself, before any sending begins.
    EXPECT_EQ(reports->SendInstallerLogs(true, u"C:\\Setup\\none", {}), tuva::eFileNotFound);
    servers->Hold(Servers::Held::Uploads);
    EXPECT_EQ(reports->SendInstallerLogs(true, u"C:\\Setup\\mini.log", {}), tuva::sOk);
    servers->AwaitHeld();
    // Refused while the first upload is held, and the file it named must not be touched.
    EXPECT_TRUE(Failed(reports->SendInstallerLogs(false, {}, u"C:\\Setup\\info.txt")));
    EXPECT_TRUE(Disk().Exists(u"C:\\Setup\\info.txt"));
    // Stopping the product cancels the held upload, which nothing else here would release. The log
    // stays behind under a name of its own.
    Fire(&IGoingToStopEvent::OnGoingToStop);
    const Paths left = FindFiles(u"C:\\Logs", {u"TFU*"});
    ASSERT_THAT(left, SizeIs(1));
    EXPECT_TRUE(left[0].starts_with(u"C:\\Logs\\TFUCLEAN.1.2.3.4_01.05_09.00_") &&
                left[0].ends_with(u".INST.MINI.INSTLOG"));

    servers->Hold(Servers::Held::Nobody);
    EXPECT_EQ(reports->SendInstallerLogs(false, {}, u"C:\\Setup\\info.txt"), tuva::sOk);
    while (Failed(reports->SendInstallerLogs(false, {}, {}))) std::this_thread::yield();  // until sent
    const auto uploads = servers->Uploads();
    // The canceled upload was never recorded, so this is the second installation's.
    ASSERT_THAT(uploads, SizeIs(1));
    EXPECT_THAT(uploads[0].first, StartsWith("https://tfu/"));
    EXPECT_THAT(Unzip(uploads[0].second),
                ElementsAre(testing::_, Pair("vx-setup1.log", "setup"), Key(kMetadata)));
    // The later send neither picks up nor deletes the log left by the canceled one.
    EXPECT_EQ(FindFiles(u"C:\\Logs", {u"TFU*"}), left);
}

}  // namespace
}  // namespace bl::error_reports
