/*
 * Checks on a simulated machine that replacing and restoring the product's files ends with all old
 * or all new files, whatever goes wrong. Prepare creates the state after a download, and Product
 * reads the product's files back for comparison with kOld or kNew. The fault tests repeat a step
 * once for each Windows call it makes, failing the call or breaking off right before it, and then
 * restore as the next start would. Other tests cover damaged data and names that lead out of the
 * folder.
 */
#include "ui_update_storage.h"

#include "host/framework/documents.h"
#include "testing/logic_test.h"
#include "testing/ui_update.h"
#include "tuva/text.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::updatable_ui {
namespace {

using namespace testing;
using tuva::string16_t;
using vesp::NamedFiles;

constexpr char16_t kRoot[] = u"C:\\Data\\UpdatableUi\\ID";
// Both sets have the same names, so Product and Names work for either. One name has a subfolder,
// so paths with folders are covered too.
const NamedFiles kOld{{"UI\\main.html", "old"}, {"ui.dll", "old library"}};
const NamedFiles kNew{{"UI\\main.html", "new"}, {"ui.dll", "new library"}};

// Isn't derived from std::exception, so handlers for that class don't catch it and it reaches the
// test.
struct Killed {};

struct Locker final : tuva::Implements<product_platform::IProductModulesUpdateLocker> {
    struct Lock final : tuva::Implements<product_platform::IProductModulesUpdateLock> {
        bool IsNotAcquired() override { return false; }
        tuva::result_t Unlock() override { return tuva::sOk; }
    };
    using LockPtr = tuva::InterfacePtr<product_platform::IProductModulesUpdateLock>;
    // The word struct is needed, because the method Lock hides the type of the same name.
    tuva::result_t Lock(LockPtr& lock) override { return lock = tuva::Make<struct Lock>(), tuva::sOk; }
    tuva::result_t TryLock(LockPtr& lock) override { return Lock(lock); }
};

struct UiUpdateStorageTest : vesp::LogicTest {
    // Runs as the initializer of `storage`, before the body of any test, so the services and
    // folders must be set up in here, ahead of the constructor call.
    UiUpdateStorage MakeStorage() {
        locator->AddAll(tuva::Make<host::JsonStorageFactory>());
        // Qualified, because the fixture's own Put, which writes files, hides the inherited one.
        LogicTest::Put<tuva::IStorageSerializer2>(
            tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        for (const auto& [name, value] :
             {std::pair{u"DataFolder", u"C:\\Data"}, {u"ProductFolder", u"C:\\Product"}})
            machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", name, value);
        UiUpdateStorage made(*locator, tracer.get(), u"ID");
        EXPECT_EQ(made.LockProduct(*tuva::Make<Locker>()), tuva::sOk);
        return made;
    }

    // Joins folder and name without a separator, so `folder` must end with a backslash.
    void Put(const NamedFiles& files, const string16_t& folder) {
        for (const auto& [name, content] : files)
            machine.files().Write(folder + tuva::text::Cast<string16_t>(name), content);
    }
    // Creates the state after a download.
    void Prepare() {
        storage.Create();
        Put(kOld, u"C:\\Product\\");
        Put(kNew, string16_t(kRoot) + u"\\extracted\\");
        // The index describes the change from kOld to kNew and so fits the files written above.
        machine.files().Write(storage.indexFile(), vesp::UiUpdate{kOld, kNew}.Index());
    }
    NamedFiles Product() {
        NamedFiles files;
        for (const auto& [name, content] : kOld)
            files[name] = machine.files().Read(u"C:\\Product\\" + tuva::text::Cast<string16_t>(name));
        return files;
    }
    static FileNames Names() {
        FileNames names;
        for (const auto& [name, content] : kNew) names.push_back(tuva::text::Cast<string16_t>(name));
        return names;
    }

    // Repeats the step with each of its Windows calls failing: alone, or with all later ones.
    void FailEachCall(const std::function<void()>& prepare, const std::function<void()>& step,
                      const std::function<void()>& check) {
        prepare();
        // Not const, because operator[] adds a zero for functions that are first called during the
        // step.
        auto before = winapi::CountCalls();
        step();
        for (const auto& [function, all] : winapi::CountCalls()) {
            if (function == "CloseHandle")
                continue;  // otherwise, the file would stay open until the process ends
            // Counts only the calls of the step itself: with 5 calls before and 8 after it, calls
            // 1 to 3 fail in turn, each in two ways, which makes six runs.
            for (int call = 1, count = all - before[function]; call <= count; ++call)
                for (const int times : {1, 1000}) {
                    SCOPED_TRACE(function + " " + std::to_string(call) + ", " + std::to_string(times) +
                                 " times");
                    // Comes before the fault is set, so that the preparation isn't hit by it.
                    prepare();
                    machine.Fail(function, {.error = 5, .call = call, .times = times});
                    step();
                    // The check reads files and may restore them, which has to work again.
                    winapi::ForgetFaults();
                    check();
                }
        }
    }

    UiUpdateStorage storage = MakeStorage();
};

TEST_F(UiUpdateStorageTest, ReplacesAndRestoresFiles) {
    Prepare();
    UpdateIndex index;
    const std::string checksum = vesp::Sha256(machine.files().Read(storage.indexFile()));
    ASSERT_EQ(storage.ReadIndex(checksum, index), tuva::sOk);
    EXPECT_EQ(storage.Apply(Names()), UiUpdateApplyResult::Applied);
    EXPECT_EQ(Product(), kNew);
    EXPECT_EQ(storage.ReadIndex(checksum, index), tuva::eInvalidVersion) << "built for the old files";
    EXPECT_EQ(storage.Rollback(), UiUpdateRollbackResult::RolledBack);
    EXPECT_EQ(Product(), kOld);
    storage.RemoveAll();
    EXPECT_FALSE(machine.files().Exists(kRoot));
    // Carries out moves that were put off until the next start. None may bring back new files or
    // leave a ".mod" file behind.
    machine.Reboot();
    EXPECT_EQ(Product(), kOld);
    EXPECT_FALSE(machine.files().Exists(u"C:\\Product\\ui.dll.mod"));
}

TEST_F(UiUpdateStorageTest, ChangesNothingWhenTheProductLacksAFile) {
    Prepare();
    FileNames names = Names();
    // The last name is missing from the product, so the files before it must not stay replaced
    // either.
    names.push_back(u"other.dll");
    EXPECT_EQ(storage.Apply(names), UiUpdateApplyResult::NotApplied);
    EXPECT_EQ(Product(), kOld);
    // Nothing may be left for the next system start to change.
    EXPECT_TRUE(machine.files().DelayedMoves().empty());
    // With no files to replace, applying succeeds trivially.
    EXPECT_EQ(storage.Apply({}), UiUpdateApplyResult::Applied);
}

TEST_F(UiUpdateStorageTest, NeverMixesOldAndNewFilesWhenApplyingFails) {
    UiUpdateApplyResult result{};
    FailEachCall([&] { Prepare(); }, [&] { result = storage.Apply(Names()); },
                 [&] {
                     // In this case, the old files are complete only after the reboot and
                     // RestoreReplaced. For NotApplied, they must be in place at once.
                     if (result == UiUpdateApplyResult::RestoreScheduledOnReboot) {
                         machine.Reboot();
                         EXPECT_TRUE(storage.RestoreReplaced());
                     }
                     // A mixture equals neither set, so it fails whatever the result is.
                     EXPECT_EQ(Product(), result == UiUpdateApplyResult::Applied ? kNew : kOld)
                         << static_cast<int>(result);
                 });
}

TEST_F(UiUpdateStorageTest, RestoresAllOldFilesWhenACallFailsDuringRollback) {
    UiUpdateRollbackResult result{};
    FailEachCall(
        [&] {
            Prepare();
            EXPECT_EQ(storage.Apply(Names()), UiUpdateApplyResult::Applied);
        },
        [&] { result = storage.Rollback(); },
        [&] {
            // A rollback that couldn't finish must be completed by the reboot and the restoration
            // that follows it.
            if (result != UiUpdateRollbackResult::RolledBack) {
                machine.Reboot();
                EXPECT_TRUE(storage.RestoreReplaced());
            }
            EXPECT_EQ(Product(), kOld) << static_cast<int>(result);
        });
}

TEST_F(UiUpdateStorageTest, RestoresOldFilesAfterAnInterruptedApply) {
    Prepare();
    // A complete run first counts the calls, which gives the points at which the loop below breaks
    // off.
    auto before = winapi::CountCalls();
    EXPECT_EQ(storage.Apply(Names()), UiUpdateApplyResult::Applied);
    auto after = winapi::CountCalls();
    for (const char* function : {"CopyFileW", "CreateDirectoryW", "CreateFileW", "DeleteFileW",
                                 "FlushFileBuffers", "GetFileAttributesW", "MoveFileExW", "MoveFileW"})
        for (int call = 1; call <= after[function] - before[function]; ++call) {
            SCOPED_TRACE(function + (" " + std::to_string(call)));
            // Resets the product and the download, because the previous round stopped somewhere in
            // the middle.
            Prepare();
            // Unlike a failing call, the exception leaves Apply no result to react to, much like a
            // process that ends there.
            machine.Before(function, [] { throw Killed(); }, call);
            EXPECT_THROW(std::ignore = storage.Apply(Names()), Killed);
            // There is no reboot here: what Apply wrote before the break must be enough to restore
            // the old files.
            EXPECT_TRUE(storage.RestoreReplaced());
            EXPECT_EQ(Product(), kOld);
        }
}

TEST_F(UiUpdateStorageTest, RollsBackFromTheCopiesWhenTheIndexIsUnreadable) {
    Prepare();
    EXPECT_EQ(storage.Apply(Names()), UiUpdateApplyResult::Applied);
    // Incomplete JSON, so the names of the files can't come from the index.
    machine.files().Write(storage.indexFile(), "{");
    EXPECT_EQ(storage.Rollback(), UiUpdateRollbackResult::RolledBack);
    EXPECT_THAT(
        Traces(),
        HasSubstr("Failed to deserialize index from C:\\Data\\UpdatableUi\\ID\\index.json: OpenJsonStorage"));
    EXPECT_EQ(Product(), kOld);
    // Removes the copies along with the index. Now nothing tells which files to restore, and the
    // rollback must leave the product alone.
    storage.RemoveAll();
    EXPECT_EQ(storage.Rollback(), UiUpdateRollbackResult::IndexUnreadable);
    EXPECT_EQ(Product(), kOld);
}

TEST_F(UiUpdateStorageTest, RestoresFilesThatWereDamagedAfterTheUpdate) {
    Prepare();
    EXPECT_EQ(storage.Apply(Names()), UiUpdateApplyResult::Applied);
    // The content is neither old nor new, so restoring must not depend on finding the updated
    // file.
    Put({{"ui.dll", "damaged"}}, u"C:\\Product\\");
    EXPECT_EQ(storage.Rollback(), UiUpdateRollbackResult::RolledBack);
    EXPECT_EQ(Product(), kOld);
}

TEST_F(UiUpdateStorageTest, RejectsNamesOutsideTheFolder) {
    // An id becomes the name of a folder, so empty ids, dots, separators and drive letters are
    // refused before any path is built from them.
    for (const char16_t* id : {u"", u".", u"..", u"a\\..\\..", u"a/b", u"C:", u"C:x"})
        EXPECT_THROW(UiUpdateStorage(*locator, tracer.get(), id), tuva::Exception);
    Prepare();
    // Each name is tried among the old and among the new files, because both lists lead to paths.
    for (const char* name : {"..\\x", "\\x", "C:x"})
        for (const vesp::UiUpdate& update : {vesp::UiUpdate{{{name, ""}}, kNew}, {kOld, {{name, ""}}}}) {
            machine.files().Write(storage.indexFile(), update.Index());
            UpdateIndex index;
            // The checksum is right, so the refusal is due to the name; a wrong checksum would
            // give eInvalidSignature.
            EXPECT_EQ(storage.ReadIndex(vesp::Sha256(update.Index()), index), tuva::eInvalidArgument);
        }
}

TEST_F(UiUpdateStorageTest, RejectsAnIndexWithAnotherChecksum) {
    Prepare();
    UpdateIndex index;
    EXPECT_EQ(storage.ReadIndex(vesp::Sha256("another"), index), tuva::eInvalidSignature);
    machine.files().Write(storage.dataFile(), "data");
    EXPECT_TRUE(storage.HasData(vesp::Sha256("data")));
    storage.RemoveAll();
    EXPECT_FALSE(storage.HasData("")) << "a missing file must not match an empty checksum";
    // The same holds for a missing index: an empty checksum doesn't make it valid.
    EXPECT_EQ(storage.ReadIndex("", index), tuva::eInvalidSignature);
}

}  // namespace
}  // namespace bl::updatable_ui
