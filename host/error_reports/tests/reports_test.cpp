// Tests crash reports and archives for support with the whole product.
#include <cstdio>

#include "bl/core/persistent_param.h"
#include "bl/error_reports/error_reports.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using testing::Not;

constexpr char16_t kLogs[] = u"C:\\ProgramData\\NorvaneLab\\Logs";
// Holds the version, the machine's date and time at the start, and the first ID that the crash
// command tries.
const std::string kTrace = "VESP.21.26.1.404_01.05_09.00_1234.SRV.log";

struct ReportsTest : ProductTest {
    ReportsTest() { Start(); }

    std::string Unzip(const std::string& option, std::string_view path) {
        const std::string native = machine.files().NativePath(tuva::text::Cast<tuva::string16_t>(path));
        FILE* const pipe = popen(("unzip " + option + " '" + native + "'").c_str(), "r");
        std::string said(4096, '\0');
        // One read of at most 4096 bytes, enough for the small listings here.
        said.resize(std::fread(said.data(), 1, said.size(), pipe));
        EXPECT_EQ(pclose(pipe), 0) << said;
        return said;
    }

    void SwitchDumpWriting(bool on) {
        // Reads the whole profile, changes one setting and stores it all, so the other settings
        // keep their values.
        console().ui.Call([&](ost::IOstrelTmFacade& tasks) {
            ost::Blob blob;
            ost::PutToBlob(ost::cProfile(), blob);
            tuva::Check(tasks.GetProfileInfo("Product", blob));
            ost::SerializablePtr record;
            ost::GetFromBlob(blob, record);
            ost::cProfile& profile = *record.As<ost::cProfile>();
            profile.cfg.settings.As<ost::cBLSettings>()->m_bEnableDumpWriting = on;
            ost::PutToBlob(profile, blob);
            tuva::Check(tasks.SetProfileInfo("Product", blob, ost::ITaskManager::kStoreNow));
        });
        // The test reads the registry right afterward, so the change must have been applied by
        // then.
        Settle();
    }
};

TEST_F(ReportsTest, ReportsACrashOnceAndDeletesItsFilesAfterAWeek) {
    EXPECT_EQ(Run("reports check"), "No new crash dumps.\n");
    EXPECT_THAT(Run("reports crash"), HasSubstr("qmx.exe.1234.dmp"));
    EXPECT_EQ(Run("reports check"),
              "qmx.exe has crashed in bl_vesp.dll.\n"
              "Files waiting to be reported: 2.\n");
    EXPECT_THAT(Run("reports check"), Not(HasSubstr("crashed")));
    // The sizes follow from what the crash command writes: two trace lines of 19 and 34 bytes make
    // 53, and the dump has 4096. By now the dump has a product name, and its statistics file isn't
    // listed.
    EXPECT_EQ(Run("reports"),
              "trace        " + kTrace + ", 53 bytes\n" +
                  "dump         VESP.21.26.1.404_01.05_09.00_1234.WER.full.dmp, 4096 bytes\n");

    Restart();
    Run("clock +6d");
    // Six days are within the week that files are kept; two more make eight and exceed it. The
    // empty folder shows that the statistics file goes too.
    EXPECT_FALSE(std::filesystem::is_empty(machine.files().NativePath(kLogs)));
    Run("clock +2d");
    EXPECT_TRUE(std::filesystem::is_empty(machine.files().NativePath(kLogs)));
    EXPECT_EQ(Run("reports"), "No report files.\n");
}

TEST_F(ReportsTest, ChecksForCrashesWhenTheUserInterfaceStarts) {
    Run("reports crash");
    Run("clock +1m");
    EXPECT_THAT(Restart(), HasSubstr("qmx.exe has crashed in bl_vesp.dll.\n"));
    // The crash was shown before, and since no command asked for this check, finding nothing
    // prints nothing.
    EXPECT_EQ(Restart(), "");
    Run("silent on");
    EXPECT_THAT(Run("reports check"), HasSubstr("doesn't check now"));
    Run("clock +61m");
    Run("ui off");
    // The exact text shows that starting the user interface in silent mode prints no findings.
    EXPECT_EQ(Run("ui on"), "The user interface is running.\n");
}

TEST_F(ReportsTest, PostponesTheCheckUntilTheInternetIsAvailable) {
    Run("reports crash");
    Run("net off");
    EXPECT_THAT(Run("reports check"), HasSubstr("it needs Internet access"));
    // The postponed check may finish during either command, so both outputs are joined.
    std::string said = Run("net on");
    said += Run("clock +1m");
    EXPECT_THAT(said, HasSubstr("qmx.exe has crashed"));
    Run("net off");
    EXPECT_THAT(Run("reports check"), HasSubstr("it needs Internet access"));
}

TEST_F(ReportsTest, PacksTracesOnTheUsersDesktop) {
    Run("reports crash");
    // The name ends in the machine's date and time without leading zeros.
    const std::string path =
        "C:\\Users\\User\\Desktop\\SupportTraces-Norvane VPN-21.26.1.404-2026-1-5-9-0-0.zip";
    ASSERT_EQ(Run("reports traces"), path + "\n");
    EXPECT_THAT(Unzip("-t", path), HasSubstr("No errors detected"));
    std::string names = Unzip("-Z1", path);
    std::ranges::replace(names, '/', '\\');  // unzip may convert the separators
    EXPECT_EQ(names,
              "ProductTraces\\qmx.exe.1234.dmp\nProductTraces\\qmx.exe.1234.dmp.stat\nProductTraces\\" +
                  kTrace + "\n");
    // At the same clock time the name is the same, and the first archive must not be replaced.
    EXPECT_THAT(Run("reports traces"), HasSubstr("can't be created"));
}

TEST_F(ReportsTest, KeepsReportFilesUntilTheServerAcceptsThem) {
    vesp::LoopbackServer maker("https://reports.norvane.example");
    maker.On("/config.xml",
             {.body = R"(<config><Product name="VESP" version="21.0-21.99"><Report type="product">
        <server url="https://reports.norvane.example/in/" chance="1"/></Report></Product></config>)"});
    int status = 500;
    // Captures status by reference, so the assignment below changes the server's replies.
    maker.On("*", [&](auto&) { return vesp::LoopbackServer::Reply{.status = status}; });
    Run("reports crash");
    EXPECT_THAT(Run("reports send"), HasSubstr("reports: the server rejects the files\n"));
    // A refused upload must leave the files for another attempt.
    EXPECT_THAT(Run("reports"), HasSubstr(kTrace));

    status = 200;
    EXPECT_THAT(Run("reports send"), testing::AllOf(HasSubstr("Collecting system information\n  5%\n  55%\n"),
                                                    HasSubstr("Done\n  100%\nSuccessful\n")));
    EXPECT_EQ(Run("reports"), "No report files.\n");
    const auto requests = maker.requests();
    // Two attempts with two requests each, the configuration and the upload. Indexes 2 and 3
    // belong to the successful one.
    ASSERT_EQ(requests.size(), 4u);
    EXPECT_EQ(requests[2].path, "/config.xml");
    EXPECT_THAT(requests[3].path, testing::MatchesRegex("/in/VESP.21.26.1.404_.*[.]dump[.]zip"));
    // Copies the upload into the machine's files, because Unzip takes a path there.
    machine.files().Write(u"C:\\sent.zip", requests[3].body);
    EXPECT_THAT(Unzip("-t", "C:\\sent.zip"), HasSubstr("No errors detected"));
    const std::string names = Unzip("-Z1", "C:\\sent.zip");
    for (const char* name : {"1234.WER.full.dmp\n", "1234.SRV.log\n", "sysinfo.txt\n", "metadata.json\n"})
        EXPECT_THAT(names, HasSubstr(name));
    // The quotes end the archive name that Unzip puts in quotes, so sysinfo.txt becomes a second
    // argument and only that member is printed.
    EXPECT_THAT(Unzip("-p", "C:\\sent.zip' 'sysinfo.txt"), HasSubstr("Computer: TESTPC"));
}

TEST_F(ReportsTest, PacksReportsWithoutAServer) {
    Run("reports crash");
    // No server is set up here, so packing must do without one.
    EXPECT_THAT(Run("reports pack C:\\Users\\User\\Desktop\\report.zip"), HasSubstr("Successful\n"));
    EXPECT_THAT(Unzip("-t", "C:\\Users\\User\\Desktop\\report.zip"), HasSubstr("No errors detected"));
}

TEST_F(ReportsTest, KeepsATraceThatIsStillBeingWritten) {
    Run("traces on");
    // Skips the 13 characters of the kind column; the name then ends at the comma.
    const std::string trace = Run("reports").substr(13);
    const std::string name = trace.substr(0, trace.find(','));
    // The ID is left open, because this trace doesn't come from the crash command.
    EXPECT_THAT(name, testing::MatchesRegex("VESP[.]21[.]26[.]1[.]404_01[.]05_09[.]00_[0-9]+[.]SRV[.]log"));
    EXPECT_THAT(Run("reports pack C:\\Users\\User\\Desktop\\report.zip"), HasSubstr("Successful\n"));
    EXPECT_THAT(Unzip("-Z1", "C:\\Users\\User\\Desktop\\report.zip"), HasSubstr(name));
    // The trace is in the archive, but unlike finished files it must stay, since it is still being
    // written.
    EXPECT_THAT(Run("reports"), HasSubstr(name));
    Run("traces off");
    Run("clock +8d");
    EXPECT_EQ(Run("reports"), "No report files.\n");
}

TEST_F(ReportsTest, SendsTheLogOfAFailedUninstallationWhenTheUserAgrees) {
    vesp::LoopbackServer maker("https://reports.norvane.example");
    maker.On("/config.xml", {.body = R"(<config><Product name="VESP"><Report type="setup">
        <server url="https://reports.norvane.example/in/" chance="1"/></Report></Product></config>)"});
    maker.On("*", [&](auto&) { return maker.Hold(), vesp::LoopbackServer::Reply(); });
    const tuva::string16_t log = u"C:\\Setup\\uninstall.log";
    machine.files().Write(log, "It failed.");
    {
        // The block releases the storage before the restart. The two values tell the product that
        // an uninstallation failed and where its log is.
        const auto storage = Get<product_platform::IBlPersistentStorage>();
        constexpr char kSection[] = "PreviousVersionUninstallFailedNotifier";
        product_platform::PersistentParam<bool>(*storage, {kSection, "IsPrevVerUninstFailed"}) = true;
        product_platform::PersistentParam<tuva::string16_t>(*storage, {kSection, "PrevVerUninstLogPath"}) =
            log;
    }
    Restart();
    EXPECT_THAT(Run("clock +1m"), HasSubstr("newversion send"));
    Run("newversion send");
    // The command may return before the upload arrives, so the test waits for the held request
    // before it reads the body.
    maker.AwaitHeld();
    machine.files().Write(u"C:\\sent.zip", maker.requests().back().body);
    // Option -c prints names and contents together, so one call checks both.
    EXPECT_THAT(Unzip("-c", "C:\\sent.zip"),
                testing::AllOf(HasSubstr("TFUCLEAN.21.26.1.404_"), HasSubstr("INST.MINI.INSTLOG"),
                               HasSubstr("It failed.")));
}

TEST_F(ReportsTest, ConfiguresWindowsWhenDumpWritingIsTurnedOnOrOff) {
    constexpr char16_t kKey[] =
        u"HKLM\\SOFTWARE\\Microsoft\\Windows\\Windows Error Reporting\\LocalDumps\\qmx.exe";
    const winapi::Registry& registry = machine.registry();
    // The key must not exist until the setting is changed for the first time.
    EXPECT_FALSE(registry.Exists(kKey));
    SwitchDumpWriting(false);
    EXPECT_EQ(registry.GetNumber(kKey, u"DumpCount"), 0u);
    SwitchDumpWriting(true);
    EXPECT_EQ(registry.GetNumber(kKey, u"DumpCount"), 10u);
    EXPECT_EQ(registry.GetNumber(kKey, u"DumpType"), 0u);
    EXPECT_EQ(registry.GetNumber(kKey, u"CustomDumpFlags"), 0x61926u);
    // sizeof counts the final zero, so the stored string must include it.
    EXPECT_EQ(registry.Get(kKey, u"DumpFolder")->bytes,
              std::string(reinterpret_cast<const char*>(kLogs), sizeof(kLogs)));
}

TEST_F(ReportsTest, AppliesAndKeepsChangedSettings) {
    using namespace error_reporting;
    machine.files().Write(u"C:\\Own\\OWN.dumpwriter.log", "x");
    const ErrorReportingSettings settings{.naming = {{u"OWN", u"OWN"}}, .locations = {{u"C:\\Own"}}};
    tuva::Check(host().services->SetServiceSettings(kErrorReportingService, tuva::any_struct_t(settings)));
    Settle();
    EXPECT_THAT(Run("reports"), HasSubstr("OWN.dumpwriter.log"));
    // Nothing sets the settings again after this, so finding the log shows that they were stored.
    Restart();
    EXPECT_THAT(Run("reports"), HasSubstr("OWN.dumpwriter.log"));
}

}  // namespace
}  // namespace host
