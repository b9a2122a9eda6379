/*
 * Checks the wrapper around Windows Installer against a simulated installer: reading packages,
 * wording errors, applying and listing patches, and loading the library. Windows Installer
 * failures are injected by function name, and the wrapper is expected to turn them into exceptions
 * with a description or into result codes. The tests begin with one product installed and one
 * package on disk. Databases, views and records have to be released by the end of a test, since
 * the base fixture looks for open installer handles.
 */
#include "installer_fixture.h"
#include "tuva/text.h"
#include "winapi/machine/processes.h"
#include "winapi/modules.h"

namespace bl::patches {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using tuva::string16_t;

constexpr char16_t kQuery[] = u"SELECT Sequence FROM MsiPatchSequence WHERE PatchFamily=?";

// Returns the description of the exception that the action throws, or "nothing", which then fails
// the caller's text match. Exceptions of other types are not caught here and fail the test
// directly.
std::string Thrown(const std::function<void()>& action) {
    try {
        action();
    } catch (const tuva::Exception& error) {
        return std::string(tuva::text::Utf16ToUtf8(error.GetDescription()));
    }
    return "nothing";
}

struct MsiApiTest : InstallerFixture {
    MsiApiTest() { AddPackage(u"1.msp", u"1.0.1"); }
    tuva::InterfacePtr<IMsiApi> msi() { return Get<IMsiApi>(); }
};

TEST_F(MsiApiTest, ReadsAPackage) {
    const auto package = msi()->OpenDatabase(u"C:\\P\\1.msp", 32);
    EXPECT_EQ(std::u16string(package->GetSummaryInformation()->GetStringProperty(9)),
              CodeOf(u'1') + u"{more}");
    const auto view = package->OpenView(kQuery);
    // The query needs one parameter. The second field serves the integer check further down.
    const auto parameters = msi()->CreateRecord(2);
    tuva::InterfacePtr<IMsiRecord> row;
    // Fetching before Execute fails. The low part of the code, 0x65b, is 1627,
    // ERROR_FUNCTION_FAILED.
    EXPECT_THAT(Thrown([&] { view->Fetch(row); }), HasSubstr("0x8007065b"));
    parameters->SetString(1, u"Main");
    view->Execute(parameters.get());
    ASSERT_TRUE(view->Fetch(row));
    EXPECT_EQ(row->GetString(1), u"1.0.1");
    EXPECT_FALSE(view->Fetch(row));
    // At the end of the rows the output is cleared, so a caller cannot go on using the previous
    // record.
    EXPECT_FALSE(row);
    // The view can be executed again. Without parameters the placeholder matches no family, so
    // there are no rows.
    view->Execute(nullptr);
    EXPECT_FALSE(view->Fetch(row));

    parameters->SetInteger(2, -7);
    EXPECT_EQ(parameters->GetInteger(2), -7);
    // Confirms that an open package is listed under a name starting with Installer, which the
    // check in TearDown depends on.
    EXPECT_THAT(machine.OpenHandles(), testing::Contains(HasSubstr("Installer database C:\\P\\1.msp")));
}

TEST_F(MsiApiTest, DescribesFailuresInExceptions) {
    const auto package = msi()->OpenDatabase(u"C:\\P\\1.msp", 32);
    const auto record = msi()->CreateRecord(1);
    machine.files().Write(u"C:\\text.msp", "text");
    // Set up after the package and the record have been opened, so the failures hit the calls in
    // the table. The order of the table matters: the stream fails to open in one case and must
    // open in the next, where reading the property fails.
    for (const auto* function : {"MsiGetSummaryInformationW", "MsiSummaryInfoGetPropertyW",
                                 "MsiRecordGetStringW", "MsiGetPatchInfoW"})
        machine.Fail(function, {.error = 5});
    // Limited to denied.msp, so that the other two files fail for their own reasons.
    machine.Fail("MsiOpenDatabaseW", {.error = 5, .about = "denied"});
    // The misspelled words are part of the expected messages. The injected failure for denied.msp
    // leaves no error record to format, hence the substitute text. Field 2 does not exist in a
    // record with one field, so both setters fail.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { msi()->OpenDatabase(u"C:\\no.msp", 32); },
         "Failed to open msi image \"C:\\no.msp\". LastErrorRecorrd: 1: 110 2: C:\\no.msp "},
        {[&] { msi()->OpenDatabase(u"C:\\text.msp", 32); }, "LastErrorRecorrd: 1: 1620 "},
        {[&] { msi()->OpenDatabase(u"C:\\denied.msp", 32); }, "LastErrorRecorrd: **MsiFromatRecord errror**"},
        {[&] { package->GetSummaryInformation(); }, "Failed to open summary information stream"},
        {[&] { package->GetSummaryInformation()->GetStringProperty(9); },
         "Failed to read string property 9 from SummaryInformation stream"},
        {[&] { package->OpenView(u"DROP"); }, "Failed to query \"DROP\": 0x8007064f"},
        {[&] { record->GetInteger(1); }, "Failed to get integer property #1"},
        {[&] { record->GetString(1); }, "Failed to get string property #1"},
        {[&] { record->SetInteger(2, -3); }, "Failed to set property 2 to -3"},
        {[&] { record->SetString(2, u"x"); }, "Failed to set property 2 to \"x\""},
        {[&] { msi()->GetPatchInfo(u"{1}", u"P"); }, "Failed to read patch info property P for patch {1}"},
    };
    for (const auto& [action, text] : cases) EXPECT_THAT(Thrown(action), HasSubstr(text));
}

TEST_F(MsiApiTest, AppliesPatchesSilentlyAndListsThemInOrder) {
    AddPackage(u"2.msp", u"1.0.2");
    const string16_t first(CodeOf(u'1')), second(CodeOf(u'2'));
    // A patch that is not installed gives an empty value and no exception.
    EXPECT_EQ(msi()->GetPatchInfo(first, u"LocalPackage"), u"");
    int level = 0;
    // Passing 0 reads the interface level without changing it. During the call it must be 2, no
    // interface, and afterwards 5, the full interface, again, even though the call fails.
    machine.Before("MsiApplyPatchW", [&] { level = winapi::MsiSetInternalUI(0, nullptr); });
    machine.Fail("MsiApplyPatchW", {.error = 3010});
    // Error 3010 means success with a reboot required. ApplyPatch still returns a failure, so
    // callers must look at GetLastInstallerError to tell the cases apart.
    EXPECT_TRUE(Failed(msi()->ApplyPatch(u"C:\\P\\2.msp", kProduct, u"")));
    EXPECT_EQ(msi()->GetLastInstallerError(), 3010);
    EXPECT_EQ(level, 2);
    EXPECT_EQ(winapi::MsiSetInternalUI(0, nullptr), 5);
    // Applying the same patch again succeeds and does not add a second entry to the list below.
    for (int twice = 0; twice < 2; ++twice)
        EXPECT_EQ(msi()->ApplyPatch(u"C:\\P\\1.msp", kProduct, u""), tuva::sOk);

    string16_t codes[] = {u"old", u"old", u"old"};
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(msi()->EnumPatches(kProduct, i, codes[i]), i < 2 ? tuva::sOk : tuva::eNotFound);
    // The order is that of installation, not of the codes. The second patch comes first because it
    // was applied despite error 3010, and the index past the end clears its output.
    EXPECT_THAT(codes, ElementsAre(second, first, u""));
    // Error 234 is ERROR_MORE_DATA, after which the property must be read again with a larger
    // buffer.
    machine.Fail("MsiGetPatchInfoW", {.error = 234});
    EXPECT_EQ(machine.files().Read(msi()->GetPatchInfo(first, u"LocalPackage")),
              machine.files().Read(u"C:\\P\\1.msp"));

    winapi::RemoveInstallerProduct(kProduct);
    EXPECT_TRUE(Failed(msi()->ApplyPatch(u"C:\\P\\1.msp", kProduct, u"")));
    EXPECT_EQ(msi()->GetLastInstallerError(), 1642);
}

TEST_F(MsiApiTest, SignalsAMissingLibraryOnceAfterThreeReboots) {
    std::vector<std::uint32_t> signals;
    machine.processes().OnException([&](const auto&) { signals.push_back(reboots->reboots); });
    // Five restarts with two attempts each use up the ten failures, so the call after the loop
    // succeeds.
    machine.Fail("LoadLibraryA", {.error = 126, .times = 10});
    for (reboots->reboots = 5; reboots->reboots < 10; ++reboots->reboots) {
        Restart();
        Fire(&product_platform::IStartupEvent::OnStartup, true);
        for (int twice = 0; twice < 2; ++twice)
            EXPECT_THROW(msi()->CreateRecord(1), tuva::CheckResultFailedException);
    }
    // The failures begin at reboot count 5, so the signal is due at 5 + 3 = 8. It is raised for
    // one of the two attempts there, and not again at 9.
    EXPECT_THAT(signals, ElementsAre(8));
    EXPECT_THAT(Traces(), HasSubstr("Failed to load msi.dll: error 126"));
    EXPECT_EQ(Stored<std::uint32_t>("msi", "RebootsBeforeMsiDllLoadFailure"), 5);
    msi()->CreateRecord(1);
    // A successful load resets the stored count, so that a later failure starts a new period of
    // three reboots.
    EXPECT_EQ(Stored<std::uint32_t>("msi", "RebootsBeforeMsiDllLoadFailure"), 0xFFFFFFFF);
    Stop();
    EXPECT_EQ(winapi::GetModuleHandleW(u"msi.dll"), winapi::HMODULE{});
}

}  // namespace
}  // namespace bl::patches
