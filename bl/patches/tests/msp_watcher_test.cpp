/*
 * Simulates updater runs and checks how the watcher then finds, verifies and installs patch
 * packages. A single object plays both the services the watcher calls and the listeners to its
 * events, and it writes the events down as short strings. Update drives a run from the start of
 * the task to the end of the background work and returns those strings, so most tests compare one
 * list with the expected course. Failures are injected into system calls or set as answers of that
 * object. After a run, reboots, the installer lock and the shutdown block must be released.
 */
#include "bl/patches/msp_watcher.h"

#include "bl/core/product_hotfix.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/task_saving.h"
#include "installer_fixture.h"
#include "tuva/host/installer_services.h"
#include "tuva/text.h"
#include "winapi/files.h"
#include "winapi/processes.h"

namespace bl::patches {

using namespace product_platform;

extern const LogicRegistryRecord kMspWatcher;

namespace {

using ost::TaskState;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;
using Heard = std::vector<std::string>;

// Adds 1 to `held` for its lifetime or, with `untilUnlock`, until it is unlocked.
struct Hold final : tuva::Implements<installer::IHeldInstallerLock> {
    Hold(int& held, bool untilUnlock) : held(held), untilUnlock(untilUnlock) { ++held; }
    // A lock that is destroyed without Unlock stays counted, so the check after a run notices it.
    ~Hold() override { held -= !untilUnlock; }
    result_t Unlock() override { return --held, tuva::sOk; }
    int& held;
    const bool untilUnlock;
};

struct Neighbours final
    : tuva::Implements<IShutdownBlocker, IProductHotfix, installer::IInstallerAvailability,
                       installer::IInstallerLock, installer::IFileSignatureVerifier, IMspWatcherEvents,
                       IPatchInstallationEvents, IPatchInstallStartEvent, IPatchInstallResultEvent> {
    result_t Block(InterfacePtr<tuva::IObject>& block, std::uint32_t) override {
        return block = tuva::Make<Hold>(blocks, false), tuva::sOk;
    }
    // The name is filled in even when the answer is a failure. The letter B reappears in the name
    // of the log file.
    result_t GetLastHotfixName(string16_t& name) override { return name = u"B", hotfixAnswer; }
    result_t GetFullHotfixName(string16_t&) override { return tuva::eNotImplemented; }
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }

    bool IsAvailable() override { return available; }
    result_t AcquireLock(InterfacePtr<installer::IHeldInstallerLock>& lock) override {
        // The lock is handed over only together with a successful answer.
        if (Succeeded(lockAnswer)) lock = tuva::Make<Hold>(locks, true);
        return lockAnswer;
    }
    // The end of the file name decides the outcome: untrusted for bad.msp, a failed check for
    // unread.msp, and success otherwise. The signer is filled in regardless, so the watcher has to
    // go by the returned code.
    result_t VerifySignatureByFilename(std::u16string_view path, const installer::SignatureParameters&,
                                       installer::SignatureResult& result) override {
        result = {0x140, u"Stranger"};
        return path.ends_with(u"bad.msp")      ? tuva::sFalse
               : path.ends_with(u"unread.msp") ? tuva::eAccessDenied
                                               : tuva::sOk;
    }

    // Shortens a patch code to the character after its brace, so {11111111-...} becomes "1", and
    // no code at all becomes "-".
    static std::string Digit(std::u16string_view code) {
        return code.empty() ? "-" : std::string(1, char(code[1]));
    }
    result_t Hear(std::string what) { return heard.push_back(std::move(what)), tuva::sOk; }
    result_t OnPatchInstallationStarted(std::uint32_t count) override {
        return Hear("pending " + std::to_string(count));
    }
    result_t OnPatchInstallStart(std::uint32_t task, std::u16string_view path, const MspPatch& patch,
                                 std::u16string_view last) override {
        // The ID given to the task in Tell has to arrive here.
        EXPECT_EQ(task, 7);
        EXPECT_TRUE(path == patch.packagePath);
        // Records for example "2 over 1", where the second part is the last patch installed before
        // this one.
        return Hear(Digit(patch.patchCode) + " over " + Digit(last));
    }
    // Completes the entry made at the start, giving for example "2 over 1: 0". It relies on the
    // start event having been recorded last, so the two events must come in pairs.
    result_t OnPatchInstallResult(std::uint32_t, std::u16string_view, const MspPatch&,
                                  std::u16string_view last, result_t result, std::uint32_t error) override {
        EXPECT_TRUE(heard.back().ends_with(Digit(last)));
        // The result is sOk only for installer error 0, so 3010 and 1641 arrive here with a
        // different result even where the run counts as good.
        EXPECT_EQ(result == tuva::sOk, error == 0);
        return heard.back() += ": " + std::to_string(error), tuva::sOk;
    }
    result_t OnPatchInstallationFinished(std::uint32_t count) override {
        return Hear("installed " + std::to_string(count));
    }
    result_t OnPatchesInstalled(result_t result) override {
        return Hear(result == tuva::sOk ? "good" : result == tuva::eUnspecifiedError ? "bad" : "other");
    }

    bool available = true;
    result_t lockAnswer = tuva::sOk, hotfixAnswer = tuva::sOk;
    int locks = 0, blocks = 0;
    Heard heard;
};

struct MspWatcherTest : InstallerFixture {
    MspWatcherTest() {
        // The same object already serves as IProductRunInfo, so one reboot count is seen through
        // both interfaces.
        Put<IRebootManager>(reboots);
        Put<IShutdownBlocker>(others);
        Put<IProductHotfix>(others);
        Put<installer::IInstallerAvailability>(others);
        Put<installer::IInstallerLock>(others);
        Put<installer::IFileSignatureVerifier>(others);
        environment->Set(u"ProductType", u"vesp");
        environment->Set(u"ProductVersion", u"21.26");
        environment->Set(u"Folder", u"C:\\P");
        machine.files().MakeFolder(u"C:\\P");
        Store("MspWatcher", "PatchFamilies", string16_t(u"Main"));
        // The value consists of the product code, the folder and a further part. %Folder% is
        // replaced from the environment set above and leads to C:\P.
        Store("MspWatcher", "Main", kProduct + string16_t(u";%Folder%;x"));
        Register(kMspWatcher);
    }

    void Listen() {
        // Subscribing twice would record events twice, and Update calls this on each run.
        if (std::exchange(listening, true)) return;
        Subscribe<IMspWatcherEvents>(others.get());
        Subscribe<IPatchInstallationEvents>(others.get());
        Subscribe<IPatchInstallStartEvent>(others.get());
        Subscribe<IPatchInstallResultEvent>(others.get());
    }
    // Subscriptions have to be made anew after a restart, so the flag is cleared for the next
    // Listen.
    void Restart() override { InstallerFixture::Restart(), listening = false; }

    void Tell(TaskState state, const char16_t* type = u"updater") {
        ost::cProfileBase task;
        task.taskId = 7;
        task.type = type;
        task.state = state;
        Fire(&ITaskStateChangedEvent::OnTaskStateChanged, task);
        // A task that has ended raises the second event as well, after the state change, while a
        // running one raises only the first.
        if (state != TaskState::Running)
            Fire(&ITaskFinishedOrBasesUpdatedEvent::OnTaskFinishedOrBasesUpdated, task);
    }
    // Simulates an updater run, and returns the events that follow. Nothing may be held afterwards.
    Heard Update(TaskState end = TaskState::Completed) {
        Listen();
        // The second notification must not postpone reboots a second time, or the single release
        // at the end would leave them blocked.
        Tell(TaskState::Running), Tell(TaskState::Running);
        EXPECT_EQ(reboots->postponed, 1);
        Tell(end);
        Settle();
        EXPECT_EQ(Held(), "000");
        // Empties the record as well, so events that arrive between two runs show up in the list
        // of the next one.
        return std::exchange(others->heard, {});
    }
    // Three counts in a row: postponed reboots, installer locks and shutdown blocks. Thus "000"
    // means that nothing is held.
    std::string Held() const {
        return std::to_string(reboots->postponed) + std::to_string(others->locks) +
               std::to_string(others->blocks);
    }
    int Status() {
        PatchInstallationStatus status{};
        EXPECT_EQ(Get<IMspWatcher>()->GetPatchInstallationStatus(status), tuva::sOk);
        return static_cast<int>(status);
    }

    const InterfacePtr<Neighbours> others = tuva::Make<Neighbours>();
    bool listening = false;
};

TEST_F(MspWatcherTest, InstallsNewerSignedPatchesInSequence) {
    // An empty folder counts as success.
    EXPECT_THAT(Update(), ElementsAre("good"));
    EXPECT_THAT(Traces(), HasSubstr("No msp files found"));
    AddPackage(u"1.msp", u"21.26.1");
    // Neither a failed update nor the completed task of another type may start an installation.
    // Events from the latter would appear at the front of the next list.
    EXPECT_THAT(Update(TaskState::Failed), ElementsAre());
    Tell(TaskState::Completed, u"rollbackupdate");
    Settle();
    // The fixed time makes the log name predictable: the fifth at 9:03 gives 05_09.03.
    machine.clock().SetTime({.wYear = 2027, .wMonth = 1, .wDay = 5, .wHour = 9, .wMinute = 3});
    EXPECT_THAT(Update(), ElementsAre("pending 1", "1 over -: 0", "installed 1", "good"));
    EXPECT_EQ(Stored<std::uint32_t>("", "PatchInstallationStatus"), 1);
    EXPECT_THAT(
        machine.files().Read(u"C:\\Windows\\Temp\\vesp.21.26B_00.05_09.03_" +
                             tuva::ToString16(winapi::GetCurrentProcessId()) + u".apply_patches.1.log"),
        HasSubstr("EXTERNAL_UI=1"));

    AddPackage(u"0 older.msp", u"21.25.9");
    // The extension is matched regardless of case. This package comes last because sequences are
    // compared as numbers, part by part: as text, 21.26.10 would sort before 21.26.9.
    AddPackage(u"2.MSP", u"21.26.10");
    AddPackage(u"3.msp", u"21.26.1.5");
    AddPackage(u"4.msp", u"21.26.9");
    // Neither an untrusted signature nor a signature check that fails stops the other packages
    // from being installed or spoils the result of the run.
    AddPackage(u"5 bad.msp", u"21.26.2");
    AddPackage(u"6 unread.msp", u"21.26.3");
    AddPackage(u"7.msp", u"21.26.4", u"Other");
    AddPackage(u"8.txt", u"21.26.5");
    std::string held;
    machine.Before("MsiApplyPatchW", [&] { held = Held(); });
    EXPECT_THAT(Update(),
                ElementsAre("pending 3", "3 over 1: 0", "4 over 3: 0", "2 over 4: 0", "installed 3", "good"));
    // While a patch is applied, the lock and the shutdown block are held once each, and reboots
    // are postponed once or twice.
    EXPECT_THAT(held, testing::MatchesRegex("[12]11"));
    EXPECT_THAT(Traces(), testing::AllOf(HasSubstr("Package C:\\P\\5 bad.msp is signed but untrusted!"),
                                         HasSubstr("Cretificate is not present or untrusted: Stranger"),
                                         HasSubstr("Skipped {77777777")));
    EXPECT_THAT(Update(), ElementsAre("good"));
    EXPECT_THAT(Traces(), HasSubstr("No pending patches found"));
    EXPECT_EQ(Status(), 0);
}

// Packages have to stay open from their check until they are installed, so that what was checked
// is what gets installed.
TEST_F(MspWatcherTest, PreventsReplacementOfCheckedPackages) {
    AddPackage(u"1.msp", u"1");
    AddPackage(u"2.msp", u"2");
    // The link leads to a valid package but is skipped because it is a link, so only two patches
    // are pending.
    std::filesystem::create_symlink(machine.files().NativePath(u"C:\\P\\1.msp"),
                                    machine.files().NativePath(u"C:\\P\\3.msp"));
    machine.files().Write(u"C:\\evil", "evil");
    winapi::DWORD error = 0;
    // First runs while patch 1 is about to be applied. At that point 2.msp has been checked and is
    // still waiting, and the attempt to replace it must fail. The error would stay 0 if the move
    // succeeded.
    machine.Before("MsiApplyPatchW", [&] {
        if (!winapi::MoveFileExW(u"C:\\evil", u"C:\\P\\2.msp", winapi::MOVEFILE_REPLACE_EXISTING))
            error = winapi::GetLastError();
    });
    EXPECT_THAT(Update(), ElementsAre("pending 2", "1 over -: 0", "2 over 1: 0", "installed 2", "good"));
    EXPECT_EQ(error, winapi::ERROR_SHARING_VIOLATION);
    EXPECT_THAT(Traces(), HasSubstr("Package C:\\P\\3.msp is a link"));
}

TEST_F(MspWatcherTest, InstallsNoPatchWhileAPackageIsBeingWritten) {
    AddPackage(u"1.msp", u"1");
    AddPackage(u"2.msp", u"2");
    const auto update = [&](winapi::DWORD access) {
        // The handle stays open until Update has returned, so the package is in use for the whole
        // run.
        const tuva::windows::Handle user(
            winapi::CreateFileW(u"C:\\P\\1.msp", access, winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE,
                                nullptr, winapi::OPEN_EXISTING, 0, {}));
        EXPECT_TRUE(user);
        return Update();
    };
    // The writer allows sharing, so it is the watcher that must refuse to open a file somebody may
    // still change. One such package stops the whole run, including 2.msp. A mere reader does no
    // harm.
    EXPECT_THAT(update(winapi::GENERIC_WRITE), ElementsAre("bad"));
    EXPECT_THAT(update(winapi::GENERIC_READ),
                ElementsAre("pending 2", "1 over -: 0", "2 over 1: 0", "installed 2", "good"));
}

TEST_F(MspWatcherTest, DerivesTheStatusFromTheInstallerErrorCode) {
    // Errors 1641 and 3010 are success codes of Windows Installer that involve a reboot, so the
    // run is reported as good. With 3010 the status falls from 4 to 1 only after a reboot, whereas
    // with 3011 it already changes after a restart of the product.
    constexpr struct {
        std::uint32_t error;
        const char* result;
        int statuses[3];  // immediately, after a restart, and after a reboot
    } kCases[] = {{1603, "bad", {2, 2, 2}},
                  {1641, "good", {2, 2, 2}},
                  {3010, "good", {4, 4, 1}},
                  {3011, "bad", {3, 1, 0}}};
    AddPackage(u"1.msp", u"1");
    AddPackage(u"2.msp", u"2");
    for (const auto& [error, result, statuses] : kCases) {
        // Installing the product afresh discards the patches of the previous round, so both are
        // pending again.
        winapi::RemoveInstallerProduct(kProduct);
        winapi::AddInstallerProduct({kProduct, kProduct});
        machine.Fail("MsiApplyPatchW", {.error = error});
        // A nonzero code ends the family: the second patch is not tried, and the first is not
        // counted as installed.
        EXPECT_THAT(Update(),
                    ElementsAre("pending 2", "1 over -: " + std::to_string(error), "installed 0", result));
        EXPECT_EQ(Status(), statuses[0]);
        // Starts with a plain restart and then adds a reboot, so the third status builds on the
        // second.
        for (const bool reboot : {false, true}) {
            Restart();
            Fire(&IStartupEvent::OnStartup, reboot);
            EXPECT_EQ(Status(), statuses[1 + reboot]) << error;
        }
    }
}

TEST_F(MspWatcherTest, ReportsFailureWhenThePatchWasNotApplied) {
    AddPackage(u"1.msp", u"1");
    // If the silent mode cannot be set, the patch must not be applied at all. The failure is
    // reported as 1603, the general installation error.
    machine.Fail("MsiSetInternalUI", {.error = 5});
    EXPECT_THAT(Update(), ElementsAre("pending 1", "1 over -: 1603", "installed 0", "bad"));
    EXPECT_EQ(Status(), 2);
    EXPECT_EQ(machine.Calls("MsiApplyPatchW"), 0);
}

TEST_F(MspWatcherTest, InstallsOtherFamiliesWhenAPatchFails) {
    // The list contains a family without a folder, an empty name and a family whose folder does
    // not exist. None of them may keep the others from being processed.
    Store("MspWatcher", "PatchFamilies", string16_t(u"NoFolder;Main;Root;;Ignored"));
    Store("MspWatcher", "NoFolder", string16_t(kProduct));
    // The product code may be empty. The patch for this family is installed nevertheless.
    Store("MspWatcher", "Root", string16_t(u";D:\\"));
    Store("MspWatcher", "Ignored", string16_t(u";C:\\Missing"));
    AddPackage(u"1.msp", u"1");
    machine.files().Write(u"D:\\2.msp",
                          winapi::MakePatchPackage({CodeOf(u'2'), {{u"Root", kProduct, u"1"}}}));
    // Only the first call fails, which is the one for Main. Root follows and succeeds, but the run
    // as a whole stays bad.
    machine.Fail("MsiApplyPatchW", {.error = 1603});
    EXPECT_THAT(Update(), ElementsAre("pending 1", "1 over -: 1603", "installed 0", "pending 1",
                                      "2 over -: 0", "installed 1", "bad"));
}

TEST_F(MspWatcherTest, SkipsExcludedPatches) {
    // The name also serves as the sequence, so 1.msp has sequence 1.
    for (const auto* name : {u"1", u"2", u"3"}) AddPackage(name + std::u16string(u".msp"), name);
    // The codes follow one another without a separator, 38 characters each. The second one lacks
    // its closing brace, so the list has 75 characters and is invalid. Nothing is installed then,
    // since a patch meant to be excluded could otherwise slip through.
    Store("", "ExcludePatches", string16_t(CodeOf(u'1') + CodeOf(u'3').substr(0, 37)));
    EXPECT_THAT(Update(), ElementsAre("bad"));
    // The code starting with 9 belongs to no package and has no effect.
    Store("", "ExcludePatches", string16_t(CodeOf(u'1') + CodeOf(u'9') + CodeOf(u'3')));
    Restart();
    EXPECT_THAT(Update(), ElementsAre("pending 1", "2 over -: 0", "installed 1", "good"));
}

// No case here gets as far as applying a patch, so the same package is still waiting in each run.
TEST_F(MspWatcherTest, ReportsFailureUnlessTheInstallerIsMerelyBusy) {
    AddPackage(u"1.msp", u"1");
    others->available = false;
    EXPECT_THAT(Update(), ElementsAre("good"));
    others->available = true;
    // An installer that is unavailable or whose lock times out is merely busy, and the run counts
    // as good. Other lock errors make it bad.
    others->lockAnswer = tuva::eOperationTimeout;
    EXPECT_THAT(Update(), ElementsAre("good"));
    others->lockAnswer = tuva::eAccessDenied;
    EXPECT_THAT(Update(), ElementsAre("bad"));
    others->lockAnswer = tuva::sOk;
    others->hotfixAnswer = tuva::eUnexpected;
    // The hotfix name is requested only after the pending patches have been announced.
    EXPECT_THAT(Update(), ElementsAre("pending 1", "bad"));
    others->hotfixAnswer = tuva::sOk;
    // An error while listing or opening packages leads to failure before anything is announced, so
    // an incomplete list is not installed.
    for (const auto* function : {"FindFirstFileExW", "FindNextFileW", "CreateFileW", "MsiOpenDatabaseW"}) {
        machine.Fail(function, {.error = 5});
        EXPECT_THAT(Update(), ElementsAre("bad")) << function;
    }
    // The revision number is too short to contain a patch code. This fails the run even though
    // 1.msp is valid.
    machine.files().Write(u"C:\\P\\2.msp", winapi::MakePatchPackage({u"{short}"}));
    EXPECT_THAT(Update(), ElementsAre("bad"));
    EXPECT_THAT(Traces(), testing::AllOf(HasSubstr("Failed to acquire installer lock: 0x80000045"),
                                         HasSubstr("Invalid RevisionNumber \"{short}\" for C:\\P\\2.msp")));
    EXPECT_EQ(machine.Calls("MsiApplyPatchW"), 0);
}

TEST_F(MspWatcherTest, StopsBetweenPackagesWhenTheProductStops) {
    AddPackage(u"1.msp", u"1");
    AddPackage(u"2.msp", u"2");
    // Another update completes and the product begins to stop while patch 1 is being applied. That
    // patch is finished, the second is not started, and the events end without a count of
    // installed patches.
    machine.Before("MsiApplyPatchW", [&] { Tell(TaskState::Completed), stopping = true; });
    EXPECT_THAT(Update(), ElementsAre("pending 2", "1 over -: 0", "bad"));
    EXPECT_THAT(Traces(), HasSubstr("The proccess is stopping."));
}

TEST_F(MspWatcherTest, AllowsRebootsWhenTheThreadPoolRefusesTheRun) {
    Listen();
    // Once the pool has been waited for, it accepts no more work, so the run cannot be started.
    ASSERT_EQ(static_cast<ThreadPoolImpl&>(*context->threadPool).WaitForAllTasks(), tuva::sOk);
    // No events follow, not even a bad result. The check inside Update shows that reboots are
    // allowed again.
    EXPECT_THAT(Update(), ElementsAre());
}

}  // namespace
}  // namespace bl::patches
