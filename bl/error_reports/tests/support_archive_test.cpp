/*
 * Checks the archive that a user requests for support. Create makes the request under a user
 * account, while the files are read with the rights of the service, so the tests watch both what
 * goes into the archive and who can open it. The fixture supplies a trace, a traffic dump and a
 * file that the user can't read. In the failure tests a system call is made to fail or a file is
 * swapped, after which no archive and no path may remain.
 */
#include "report_folders.h"
#include "threads/reporting_fixture.h"
#include "tuva/windows/filesystem.h"
#include "winapi/machine/accounts.h"

namespace bl::error_reports {
namespace {

using testing::Key;
using testing::Pair;

// The name ends with the date and time to the second, without leading zeros, so the tests depend
// on the clock's starting time.
constexpr char16_t kArchive[] = u"C:\\Users\\User\\Desktop\\SupportTraces-VPN-1.2.3.4-2026-1-5-9-0-0.zip";
constexpr result_t kNotMade = tuva::Result(0x80000072);

struct SupportArchiveTest : ReportingTest {
    SupportArchiveTest() {
        Set(u"ProductName", u"VPN");
        Set(u"Data", u"C:\\Data");
        Disk().Write(u"C:\\Logs\\a.log", "a");
        Disk().Write(u"C:\\Data\\Traffic\\t.cap", "t");
        Disk().Write(u"C:\\Secret\\s.txt", "secret");
        // The single entry is for the system account, so the user gets no access to this folder.
        Disk().SetSecurity(
            u"C:\\Secret",
            {.hasDacl = true, .entries = {{true, 3, winapi::GENERIC_ALL, winapi::kLocalSystem}}});
    }

    // The call may drop the impersonation while it works, but must restore it before it returns.
    // The attempt to open the secret file as the user shows that.
    result_t Create(const tuva::vector_t<string16_t>& additional = {}) {
        const auto reports = Get<IErrorReports>();
        result_t result;
        machine.accounts().RunAs(u"User", [&] {
            result = reports->CreateSupportTracesArchive({}, additional, path);
            EXPECT_FALSE(OpenFileForReadWrite(u"C:\\Secret\\s.txt"))
                << "the thread must impersonate its caller again";
        });
        return result;
    }
    // Besides the result and the trace, this checks that no file is left under the users' folder
    // and that no path is returned.
    void ExpectFailure(result_t result, result_t expected, const std::string& trace) {
        EXPECT_EQ(result, expected);
        EXPECT_THAT(Traces(), HasSubstr(trace));
        EXPECT_THAT(FindFilesRecursive(u"C:\\Users", {u"*"}), ElementsAre());
        EXPECT_EQ(path, u"");
    }

    // Filled by Create. It must be empty after a failed call.
    string16_t path;
};

TEST_F(SupportArchiveTest, PacksTracesDumpsAndNamedFilesForAdministratorsOnly) {
    Set(u"TraceRoot", u"C:\\Logs\\");
    Disk().Write(u"C:\\Logs\\sub\\b.log", "b");
    PutLink(u"C:\\Logs\\link.log", u"C:\\Secret\\s.txt");
    PutLink(u"C:\\Logs\\junction", u"C:\\Secret");
    CrashTheSystem();
    LoadDumpWriter();
    // Even before its final permissions are set, the new archive must not be open to others, or
    // its content could be read in between.
    machine.Before("SetSecurityInfo", [] { EXPECT_FALSE(OpenFileForReadWrite(kArchive)); });

    ASSERT_EQ(Create({u"C:\\Secret\\s.txt"}), tuva::sOk);
    EXPECT_EQ(path, kArchive);
    EXPECT_EQ(Create(), kNotMade);  // the name is the same within a second
    // The entries follow the order in which the sources are added. Nothing comes from the link or
    // the junction, while the secret file is packed because it was named explicitly.
    EXPECT_THAT(Unpack(kArchive),
                ElementsAre(Pair("ProductTraces\\a.log", "a"), Pair("ProductTraces\\sub\\b.log", "b"),
                            Key("SystemDumps\\ours.DMP"), Key("SystemDumps\\MEMORY.DMP"),
                            Pair("AdditionalFiles\\s.txt", "secret")));
    const winapi::SecurityInfo security = Disk().SecurityOf(kArchive);
    EXPECT_EQ(security.owner, winapi::kAdministrators);
    // A protected list inherits no entries from the desktop folder, which would otherwise let the
    // user in.
    EXPECT_TRUE(security.isProtected);
    EXPECT_THAT(security.entries, ElementsAre(testing::FieldsAre(true, testing::_, winapi::GENERIC_ALL,
                                                                 winapi::kAdministrators)));
    // The user who asked for the archive can't open it either.
    machine.accounts().RunAs(u"User", [] { EXPECT_FALSE(OpenFileForReadWrite(kArchive)); });
}

TEST_F(SupportArchiveTest, IncludesTrafficDumpsForOtherProducts) {
    Set(u"ProductType", u"hux");
    ASSERT_EQ(Create(), tuva::sOk);
    EXPECT_THAT(Unpack(path), ElementsAre(Key("ProductTraces\\a.log"), Pair("TrafficDumps\\t.cap", "t")));

    // A new second gives a new archive name. Without this the second call would fail.
    Advance(1s);
    // With an empty data folder, "Traffic" must not be looked up under the system folder instead.
    Set(u"Data", u"");
    Disk().Write(u"C:\\Windows\\System32\\Traffic\\t.cap", "t");
    ASSERT_EQ(Create(), tuva::sOk);
    EXPECT_THAT(Unpack(path), ElementsAre(Key("ProductTraces\\a.log")));
}

TEST_F(SupportArchiveTest, DeletesTheArchiveIfCreatingItFails) {
    // The number in the trace is 0x80070005 as a signed value, the HRESULT form of error 5.
    machine.Fail("SHGetKnownFolderPath", {.error = 5});
    ExpectFailure(Create(), tuva::eUnspecifiedError, "failed with hresult == -2147024891");

    machine.Fail("SetSecurityInfo", {.error = 5});
    ExpectFailure(Create(), kNotMade, "to the traces archive file. err: 5");

    ExpectFailure(Create({u"C:\\missing"}), tuva::eUnspecifiedError, "Failed to zip C:\\missing");

    machine.Fail("RevertToSelf", {.error = 5});
    ExpectFailure(Create(), tuva::eAccessDenied, "Access denied");

    // A trace is replaced by a link after the folder was listed.
    Disk().Write(u"C:\\Logs\\b.log", "b");
    // The hook runs at the first read, when the folder has been listed but b.log hasn't been
    // packed yet.
    machine.Before("ReadFile", [] {
        std::filesystem::remove(Disk().NativePath(u"C:\\Logs\\b.log"));
        PutLink(u"C:\\Logs\\b.log", u"C:\\Secret\\s.txt");
    });
    ExpectFailure(Create(), tuva::eUnspecifiedError, "Failed to zip file C:\\Logs\\b.log");

    // Without entries, the archive's directory is the first write.
    Set(u"TraceRoot", u"C:\\Missing");
    machine.Fail("WriteFile", {.error = 112, .about = ".zip"});
    ExpectFailure(Create(), tuva::eUnspecifiedError, "zip.Close()");
}

}  // namespace
}  // namespace bl::error_reports
