// Tests updates from the published folder.
#include "updater.h"

#include "update_test.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/clock.h"

namespace host::updater {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::Not;

// Checks what a run installs from the published folder, what it tells the listeners, and that a
// failed run leaves the old files. ComponentsTest offers one file that replaces an old one and a
// hotfix file that is new, so its tests can tell replacing from adding. A run puts the new files
// in place, lets the listener check them and keeps the replaced ones in the folder named here; an
// interrupted update is undone at the next start. The index test needs no product and calls the
// reader and writer directly.
const std::u16string kOldFiles = PathIn(kDataFolder, u"Updater\\Replaced");

TEST_F(UpdateTest, ShowsIdentityAndSourcesOfANewInstallation) {
    EXPECT_THAT(
        Run("updates"),
        ContainsRegex("^Identity: +application ID 2126, build 21.26.1.404, installation [-0-9A-F]{36}\n"
                      "Source: +https://updates.norvane.example\n"
                      "Source: +http://updates.norvane-labs.example\n"
                      "History: +not updated since the installation\n"
                      "Patches: +nothing to report\n"));
    Listen();
    // No server answers at either source, so the run fails and must not count as an update.
    EXPECT_TRUE(Failed(Update()));
    EXPECT_EQ(Task().state, ost::TaskState::Failed);
    EXPECT_THAT(Heard(), ElementsAre("started", "failed", "bad check", "Updater 6/3"));
    EXPECT_THAT(Run("updates"), HasSubstr("not updated"));
}

TEST_F(UpdateTest, InstallsSignedPatchesOnceAndUnsignedOnesNever) {
    Run("publish patch 1.0.1");
    Run("publish patch 1.0.2 unsigned");
    EXPECT_EQ(Update(), tuva::sOk);
    const auto patches = AllOf(ContainsRegex("History: +updated since the installation"),
                               ContainsRegex("Patch: +1.0.1 is installed\nPatch: +1.0.2 isn't installed\n"));
    EXPECT_THAT(Run("updates"), AllOf(patches, ContainsRegex("Patches: +patches installed")));
    // The first pass follows in the same session and the second after a restart, so the record of
    // installed patches has to survive it. Three runs thus make a single call to apply a patch.
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(Update(), tuva::sOk);
        EXPECT_THAT(Run("updates"), AllOf(patches, HasSubstr("nothing to report")));
        Restart();
    }
    EXPECT_EQ(machine.Calls("MsiApplyPatchW"), 1);

    // An unsigned patch isn't written off: once it is published with a signature, the next run
    // installs it.
    Run("publish patch 1.0.2");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_THAT(Run("updates"), HasSubstr("1.0.2 is installed"));
}

TEST_F(UpdateTest, RestartsTheServiceWhenAFileRequiresIt) {
    machine.files().Write(u"C:\\engine.dat", "new");
    Run("publish DOV21 " + machine.files().NativePath(u"C:\\engine.dat").string() + " restart_service");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"engine.dat")), "new");
    // Goes to the console directly, because the service is about to ask for its own stop.
    console().Run("clock +1m");
    host().serviceControl->AwaitStopRequest();
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Restart);
}

TEST_F(UpdateTest, RequestsARebootAfterTheDelayOfTheFile) {
    // The largest delay in seconds must not overflow. Multiplied by 10,000,000 for units of 100
    // ns, it would wrap to minus 10,000,000, a restart one second ago.
    Offer(u"DOV21", {.name = u"far", .actions = u"restart_service", .restartDelay = ~0ull}, "");
    Offer(u"VESP", {.name = u"near", .actions = u"restart_os", .restartDelay = 3600}, "");
    UsePublishedFolder(host());
    EXPECT_EQ(Update(), tuva::sOk);
    // The shorter of the two delays decides: 3600 s end between this check at minute 59 and the
    // next at minute 61.
    Run("clock +59m");
    EXPECT_THAT(Traces(), Not(HasSubstr("Need reboot after update")));
    Run("clock +2m");
    EXPECT_THAT(Traces(), HasSubstr("Need reboot after update"));

    // The changed content makes the run install this file again, now without the other one. Its
    // restart gets a time but must not be tried yet.
    Offer(u"DOV21", {.name = u"far", .actions = u"restart_service", .restartDelay = ~0ull}, "again");
    EXPECT_EQ(Update(), tuva::sOk);
    Run("clock +2m");
    EXPECT_THAT(Traces(),
                AllOf(HasSubstr("Set service restart time"), Not(HasSubstr("Trying to reboot service"))));
}

TEST_F(UpdateTest, RefusesToPublishInvalidFiles) {
    machine.files().Write(u"C:\\a", "");
    const std::string file = machine.files().NativePath(u"C:\\a").string();
    EXPECT_THAT(Run("publish A " + file), HasSubstr("unknown component A; the choices are DOV21"));
    EXPECT_THAT(Run("publish VESP " + file + " restart_gui nonsense"),
                HasSubstr("unknown action nonsense; the choices are restart_gui, restart_service, "));
    EXPECT_THAT(Run("publish VESP " + file + "b"), HasSubstr("can't be opened"));
    // A folder fails at reading, not at opening, and gets another message.
    EXPECT_THAT(Run("publish VESP " + machine.files().NativePath(u"C:\\Windows").string()),
                HasSubstr("can't be read"));
    EXPECT_THAT(Run("publish patch ../1"), HasSubstr("expected numbers separated by dots"));
    EXPECT_EQ(CountFiles(kPublishedFolder), 0);
    // Component names ignore case, and an empty file can be published. The refusals above have
    // left no file behind.
    Run("publish vesp " + file);
    // The stored key must not show the text of a PEM header, neither in bytes nor in UTF-16. The
    // length 7 is explicit because the literal would otherwise end at its first zero byte.
    EXPECT_THAT(Read(u"C:\\Publisher\\key.dat"),
                AllOf(Not(""), Not(HasSubstr("PRIVATE")), Not(HasSubstr(std::string("P\0R\0I\0V", 7)))));
    // Replaces the certificate by one that doesn't fit the stored key.
    MakeSigner(kPublisherCertificate);
    EXPECT_THAT(Run("publish VESP " + file), HasSubstr("belongs to another publisher"));
}

struct ComponentsTest : UpdateTest {
    ComponentsTest() {
        TurnScheduleOff();
        // With a crash date in the future, the product makes every run check the files themselves.
        Value<tuva::DateTime>("UpdateController", "LastCrash") = tuva::DateTime::FromEpochSeconds(0xFFFFFFFF);
        machine.files().Write(Base(u"a"), "old a");
        Offer(u"DOV21", {.name = u"a", .actions = u"nothing", .restartDelay = 2}, "new a");
        Offer(u"DOV21", {.name = u"b.dll", .folder = Folder::Product, .hotfix = u"A"}, "new b");
        UsePublishedFolder(host());
        Listen();
    }
    std::string Files() {
        // A missing file reads as an empty text, so this gives "old a, " before the first update.
        return ReadAsUser(Base(u"a")) + ", " + ReadAsUser(PathIn(kProductFolder, u"b.dll"));
    }
};

TEST_F(ComponentsTest, ChecksNewFilesInPlaceAndKeepsTheOldOnes) {
    // Passes only if the new files are in place, and readable by the user, before the run is
    // complete.
    listener->check = [&](auto&) { return Files() == "new a, new b" ? tuva::sOk : tuva::eUnexpected; };
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_THAT(Heard(), ElementsAre("started", "installing DOV21", "checking DOV21", "updating DOV21",
                                     "installed DOV21", "finished", "good check", "Updater 6/2"));
    // The delay of 2 s appears as 20,000,000 units of 100 ns. For a hotfix, the last two fields
    // are true and its name, otherwise false and the component.
    EXPECT_THAT(listener->last.files,
                ElementsAre(FieldsAre(u"a", tuva::string16_t(PathIn(kDataRoot, u"Bases")), 1, u"nothing",
                                      20'000'000, false, u"DOV21"),
                            FieldsAre(u"b.dll", kProductFolder, 1, u"", 0, true, u"A")));
    // File a had an old version to keep, b.dll had none.
    EXPECT_EQ(CountFiles(kOldFiles), 1);

    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_THAT(Heard(), ElementsAre("started", "finished", "good check", "Updater 6/2"));
    // The crash date makes the run notice this content. It replaces just this file and still keeps
    // one old file, not two.
    machine.files().Write(Base(u"a"), "bad a");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(listener->last.files.size(), 1);
    EXPECT_EQ(Files(), "new a, new b");
    EXPECT_EQ(CountFiles(kOldFiles), 1);
}

TEST_F(ComponentsTest, RestoresTheOldFilesWhenAListenerRejectsTheUpdate) {
    listener->check = [](auto&) { return tuva::eBasesCorrupted; };
    EXPECT_EQ(Update(), tuva::eBasesCorrupted);
    EXPECT_THAT(Heard(), ElementsAre("started", "installing DOV21", "checking DOV21", "failed", "bad check",
                                     "Updater 6/3"));
    EXPECT_EQ(Read(Base(u"a")), "old a");
    EXPECT_FALSE(machine.files().Exists(PathIn(kProductFolder, u"b.dll")));
}

TEST_F(ComponentsTest, InstallsAllFilesOrNoneWhenACallFails) {
    for (const auto* function :
         {"MoveFileExW", "WriteFile", "ReadFile", "FlushFileBuffers", "SetSecurityInfo"}) {
        // A run without faults counts the calls of the function. Then each of them fails in turn,
        // from the last to the first, starting from the old files each time.
        const int before = machine.Calls(function);
        ASSERT_EQ(Update(), tuva::sOk);
        for (int call = machine.Calls(function) - before; call > 0; --call) {
            machine.files().Write(Base(u"a"), "old a");
            machine.files().Write(PathIn(kProductFolder, u"b.dll"), "old b");
            machine.Fail(function, {.error = 112, .call = call});
            Run("task Updater start");
            winapi::ForgetFaults();
            // A run may succeed in spite of the failed call, but the files must fit the result:
            // both new or both old.
            EXPECT_EQ(Files(), Task().result == 0 ? "new a, new b" : "old a, old b") << function << call;
            EXPECT_EQ(CountFiles(kDownloads), 0);
        }
        // Old files again, so that the counting run for the next function has something to
        // install.
        machine.files().Write(Base(u"a"), "old a");
        machine.files().Write(PathIn(kProductFolder, u"b.dll"), "old b");
    }
}

TEST_F(ComponentsTest, UndoesAnInterruptedUpdateAtTheNextStart) {
    Offer(u"VESP", {.name = u"c"}, "new c");
    // All moves fail from the second file on, as if the process had died there.
    machine.Fail("MoveFileExW", {.error = 5, .times = 100, .about = "update\\1"});
    // Moves that involve the kept files fail too, so the run can't undo its first file and leaves
    // a mixed state.
    machine.Fail("MoveFileExW", {.error = 5, .times = 100, .about = "Replaced\\"});
    EXPECT_TRUE(Failed(Update()));
    EXPECT_EQ(Files(), "new a, ");
    // The first restart still can't undo the update and says so. The record of it stays, and the
    // second start finishes the work.
    EXPECT_THAT(Restart(), HasSubstr("The last update may be incomplete: the old files can't be restored"));
    winapi::ForgetFaults();
    EXPECT_EQ(Restart(), "");
    EXPECT_EQ(Files(), "old a, ");
}

TEST_F(ComponentsTest, AcceptsUpdatesPublishedAfterTheClockWasSetBack) {
    EXPECT_EQ(Update(), tuva::sOk);
    // The next index is published an hour before the installed one by the clock, and must be
    // accepted all the same.
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(std::chrono::hours(1)).count());
    Offer(u"DOV21", {.name = u"a"}, "newer a");
    EXPECT_EQ(Update(), tuva::sOk);
    EXPECT_EQ(Read(Base(u"a")), "newer a");
}

TEST(IndexTest, RejectsInvalidNamesAndNumbers) {
    const auto index = [](std::string_view from = "", std::string_view to = "") {
        std::string text =
            R"(<update date="today"><component name="A-1_b"><file name="a &amp; b.x" folder="data" size="1" hotfix="H" sha256=")" +
            std::string(64, 'f') + R"("/></component></update>)";
        // The default arguments change nothing and give the valid text. Each part to replace has
        // to occur in it, as replace() itself throws at npos and the check would pass without
        // ReadIndex().
        return text.replace(text.find(from), from.size(), to);
    };
    // The round trip also checks the escaping in WriteIndex(): the & in the file name has to come
    // back.
    const UpdateIndex again = ReadIndex(WriteIndex(ReadIndex(index())));
    EXPECT_EQ(again.date, u"today");
    EXPECT_THAT(again.components,
                ElementsAre(FieldsAre(u"A-1_b", ElementsAre(FieldsAre(u"a & b.x", Folder::Data, 1,
                                                                      std::string(64, 'f'), u"", 0, u"H")))));
    // Each change breaks one rule. For example, "../f" is as long as the text it replaces, so the
    // hash keeps its 64 characters and fails for their kind; a second component a-1_B fails
    // because names that differ only in case are duplicates.
    const std::pair<std::string, std::string> changes[] = {
        {"a &amp; b.x", ""},
        {"a &amp; b.x", ".."},
        {"a &amp; ", "..\\"},
        {"a &amp; ", "a/"},
        {"a &amp; ", "C:"},
        {"b.x", "b. "},
        {"b.x", "b&#9;x"},
        {"A-1_b", "A;B"},
        {"A-1_b", ""},
        {"\"H\"", "\"H.I\""},
        {"data", "windows"},
        {"size", "actions=\"a&#10;b\" size"},
        {"\"1\"", "\"-1\""},
        {"\"1\"", "\"\""},
        {"ffff", "../f"},
        {"</update>", ""},
        {"</update>", "<component name=\"a-1_B\"/></update>"},
        {"<file", "<file name=\"A &amp; B.X\" folder=\"data\" size=\"0\" sha256=\"" + std::string(64, '0') +
                      "\"/><file"},
        {"<file", std::string(kLargestIndex, ' ') + "<file"},
    };
    // Shortens the message, since one of the texts is longer than kLargestIndex.
    for (const auto& [from, to] : changes) EXPECT_ANY_THROW(ReadIndex(index(from, to))) << to.substr(0, 80);
}

// Calls the runner directly, because the module would change the settings of the task.
TEST_F(ComponentsTest, AppliesTheComponentFilterAndCanSkipPatches) {
    Offer(u"OTHER", {.name = u"c", .folder = Folder::Data}, "c");
    Offer(u"OTHER", {.name = u"d.MSP", .folder = Folder::Data, .hotfix = u"D"}, "d");
    ost::UpdaterTaskSettings task;
    ASSERT_EQ(host().framework->taskManager().GetProfileInfo("Updater", task), ost::sOk);
    task.settings.updatePatches = false;
    // The first two filters give no component id and install nothing, even with app=DOV21. The
    // third compares whole names without regard to case: other selects OTHER, but DOV2 doesn't
    // select DOV21.
    for (const auto* filters : {u"app=vesp", u"app=DOV21:componentid=", u"componentid=DOV2;other:os=Win"}) {
        EXPECT_EQ(Read(PathIn(kDataFolder, u"c")), "");
        task.settings.filters = filters;
        EXPECT_EQ(host().Get<Updater>().Run(&task, {}), ost::sOk);
    }
    EXPECT_EQ(Files(), "old a, ");
    // File d.MSP is from the selected component too, but stays out because patches are off. So no
    // hotfix name is stored either.
    EXPECT_EQ(Read(PathIn(kDataFolder, u"c")) + Read(PathIn(kDataFolder, u"d.MSP")), "c");
    EXPECT_EQ(Value<tuva::string16_t>("", "ProductHotfixNew").Get(), u"");
}

}  // namespace
}  // namespace host::updater
