/*
 * Checks the Windows file calls of an emulated machine whose drives are folders on the real disk.
 * Tests set files up through machine.files(), act through the Windows calls and then look at the
 * result from either side, sometimes changing the real folders behind the machine's back. Each
 * test has its own machine, and the fixture's destructor expects no open handles, so tests close
 * even those they open in loops.
 */
#include "winapi/files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/open_files.h"
#include "winapi/security.h"

namespace fs = std::filesystem;

namespace winapi {
namespace {

struct FilesTest : testing::Test {
    ~FilesTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    static HANDLE Open(const char16_t* name, DWORD access, DWORD share, DWORD disposition = OPEN_EXISTING,
                       DWORD flags = 0) {
        return CreateFileW(name, access, share, nullptr, disposition, flags, {});
    }

    Machine machine;
};

constexpr DWORD kReadWrite = GENERIC_READ | GENERIC_WRITE;

// Sharing is checked in both directions: the first handle must share what the second wants, and
// the second must share what the first already has.
TEST_F(FilesTest, AllowsTwoHandlesOnlyIfEachSharesTheOthersAccess) {
    struct Case {
        DWORD access1, share1, access2, share2, error;
    };
    // Share 1 admits readers, 3 also writers and 7 also deletion. In the fifth case the first
    // handle shares everything the reader wants, but the reader doesn't share the writing already
    // going on, so it fails. Handles without data access, such as those with 0 or READ_CONTROL,
    // get in even where nothing is shared.
    const Case cases[] = {
        {GENERIC_READ, 0, GENERIC_READ, 1, 32},  {GENERIC_READ, 1, GENERIC_READ, 1, 0},
        {GENERIC_READ, 1, GENERIC_WRITE, 1, 32}, {GENERIC_READ, 3, GENERIC_WRITE, 1, 0},
        {GENERIC_WRITE, 3, GENERIC_READ, 1, 32}, {GENERIC_READ, 0, 0, 0, 0},
        {GENERIC_READ, 0, READ_CONTROL, 0, 0},   {GENERIC_READ, 3, DELETE, 7, 32},
        {GENERIC_READ, 7, DELETE, 7, 0},
    };
    machine.files().Write(u"C:\\a", "x");
    for (const Case& test : cases) {
        // Prints the index of the case when it fails.
        SCOPED_TRACE(&test - cases);
        const HANDLE first = Open(u"C:\\a", test.access1, test.share1);
        const HANDLE second = Open(u"C:\\a", test.access2, test.share2);
        // The error counts only if the open failed, and it must be read before CloseHandle can
        // replace it.
        EXPECT_EQ(second == INVALID_HANDLE_VALUE ? GetLastError() : 0, test.error);
        CloseHandle(first);
        if (second != INVALID_HANDLE_VALUE) CloseHandle(second);
    }
}

TEST_F(FilesTest, CreatesAndOpensFilesByDisposition) {
    struct Case {
        const char16_t* name;
        DWORD disposition, error;
        bool opened;
    };
    // An error doesn't always mean failure: CREATE_ALWAYS and OPEN_ALWAYS open an existing file
    // and still report 183, and only the last column tells whether there is a handle. The cases
    // share one machine, so a name that should be new may be used just once.
    const Case cases[] = {
        {u"C:\\there", CREATE_NEW, 80, false},
        {u"C:\\new1", CREATE_NEW, 0, true},
        {u"C:\\there", CREATE_ALWAYS, 183, true},
        {u"C:\\new2", CREATE_ALWAYS, 0, true},
        {u"C:\\there", OPEN_EXISTING, 0, true},
        {u"C:\\missing", OPEN_EXISTING, 2, false},
        {u"C:\\there", OPEN_ALWAYS, 183, true},
        {u"C:\\none\\x", OPEN_ALWAYS, 3, false},
        {u"C:\\missing", TRUNCATE_EXISTING, 2, false},
        {u"C:\\folder", OPEN_EXISTING, 5, false},
        {u"C:\\there", 0, 87, false},
        {u"C:\\a?b", OPEN_EXISTING, 123, false},
        {u"C:\\there\\x", OPEN_EXISTING, 3, false},
    };
    machine.files().Write(u"C:\\there", "x");
    machine.files().MakeFolder(u"C:\\folder");
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        const HANDLE file = Open(test.name, kReadWrite, 7, test.disposition);
        // Also checked after success, where it must be 0 or 183, so an error left by the previous
        // case would show up here.
        EXPECT_EQ(GetLastError(), test.error);
        EXPECT_EQ(file != INVALID_HANDLE_VALUE, test.opened);
        if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    }
}

TEST_F(FilesTest, FindsNamesInAnyCaseAfterFolderChanges) {
    const auto exists = [&](const char16_t* name) { return machine.files().Exists(name); };
    // Taken before the folder exists, so CreateDirectoryW has to create it on the real disk with
    // this very spelling for the rename below to work.
    const fs::path folder = machine.files().NativePath(u"C:\\Folder");
    for (const char16_t* name : {u"C:\\Folder", u"C:\\Folder\\One"})
        EXPECT_TRUE(CreateDirectoryW(name, nullptr));
    EXPECT_TRUE(exists(u"C:\\FOLDER\\ONE"));
    CloseHandle(Open(u"C:\\Folder\\Two", kReadWrite, 0, CREATE_NEW));
    EXPECT_TRUE(exists(u"C:\\folder\\two"));
    // Both spellings of the old name are checked afterwards, since an exact and a case-insensitive
    // lookup may take different ways.
    EXPECT_TRUE(MoveFileW(u"C:\\Folder\\Two", u"C:\\Folder\\Three"));
    EXPECT_FALSE(exists(u"C:\\Folder\\Two"));
    EXPECT_FALSE(exists(u"C:\\folder\\two"));
    EXPECT_TRUE(exists(u"C:\\folder\\three"));
    EXPECT_TRUE(DeleteFileW(u"C:\\folder\\three"));
    EXPECT_FALSE(exists(u"C:\\folder\\three"));
    machine.files().Write(u"C:\\Folder\\Four", "");
    EXPECT_TRUE(exists(u"C:\\folder\\four"));
    fs::rename(folder / "Four", folder / "Five");  // changed by another program
    // Two changes in quick succession can leave a folder with the same time. Setting a quite
    // different one makes sure that the change shows in it.
    fs::last_write_time(folder, fs::file_time_type());
    EXPECT_FALSE(exists(u"C:\\folder\\four"));
    EXPECT_TRUE(exists(u"C:\\folder\\five"));
}

TEST_F(FilesTest, FindsAFileByEquivalentPaths) {
    machine.files().Write(u"C:\\Folder\\Größe.txt", "x");
    // Covers slashes of both kinds and doubled ones, other case, the long path prefix, dot
    // segments, a path without a drive, and a trailing dot and space.
    for (const auto* name :
         {u"c:/folder//GRÖSSE.txt", u"C:\\FOLDER\\GRÖßE.TXT", u"\\\\?\\C:\\Folder\\Größe.txt",
          u"C:\\x\\..\\Folder\\.\\größe.txt", u"\\folder\\größe.txt", u"C:\\Folder\\Größe.txt. "}) {
        // True only for the spelling with "SS". Ignoring case compares character by character, so
        // ß doesn't match two letters and that name must not be found.
        const bool sharpS = std::u16string_view(name).find(u"SS") != std::u16string_view::npos;
        EXPECT_EQ(GetFileAttributesW(name) != INVALID_FILE_ATTRIBUTES, !sharpS);
    }
    char16_t buffer[64];
    // Returns the spelling kept on the disk, not the one asked for.
    ASSERT_NE(GetLongPathNameW(u"c:\\folder\\größe.txt", buffer, 64), 0);
    EXPECT_EQ(std::u16string_view(buffer), u"C:\\Folder\\Größe.txt");
}

TEST_F(FilesTest, DeletesAnOpenFileWhenItsLastHandleCloses) {
    machine.files().Write(u"C:\\a", "x");
    // Share 7 includes deletion; without it DeleteFileW would fail while this handle is open.
    const HANDLE file = Open(u"C:\\a", GENERIC_READ, 7);
    EXPECT_TRUE(DeleteFileW(u"C:\\a"));
    // Until the handle closes, the name stays visible but can't be opened again, and the error is
    // a denial rather than a missing file.
    EXPECT_EQ(Open(u"C:\\a", GENERIC_READ, 7), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    EXPECT_TRUE(machine.files().Exists(u"C:\\a"));
    CloseHandle(file);
    EXPECT_FALSE(machine.files().Exists(u"C:\\a"));
}

TEST_F(FilesTest, DeletesFilesEmptyFoldersAndLinksByHandle) {
    machine.files().Write(u"C:\\full\\file", "x");
    machine.files().Write(u"C:\\locked", "x");
    machine.files().SetAttributes(u"C:\\locked", FILE_ATTRIBUTE_READONLY);
    machine.files().MakeFolder(u"C:\\empty");
    machine.files().MakeFolder(u"D:\\");
    // A symbolic link on the real disk plays the part of a junction.
    fs::create_directory_symlink(machine.files().NativePath(u"C:\\full"),
                                 machine.files().NativePath(u"C:\\junction"));
    // The order matters. The full folder is tried while its file is there, and that file is
    // deleted last, which also proves that removing the junction left its target alone.
    const std::pair<const char16_t*, DWORD> cases[] = {
        {u"C:\\full", ERROR_DIR_NOT_EMPTY},
        {u"C:\\locked", ERROR_ACCESS_DENIED},
        {u"D:\\", ERROR_ACCESS_DENIED},
        {u"C:\\empty", 0},
        {u"C:\\junction", 0},
        {u"C:\\full\\file", 0},
    };
    for (const auto& [name, error] : cases) {
        // One flag lets a folder be opened at all, the other opens the link itself instead of the
        // folder behind it.
        const HANDLE file =
            Open(name, DELETE, 7, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT | FILE_FLAG_BACKUP_SEMANTICS);
        constexpr BYTE kDelete = 1;
        // Only marks the file, and reports at once if it can't be deleted. The name goes away when
        // the handle closes, so Exists is asked after that.
        const NTSTATUS status = NtSetInformationFile(file, nullptr, &kDelete, 1, FileDispositionInformation);
        EXPECT_EQ(RtlNtStatusToDosError(status), error) << fs::path(name);
        CloseHandle(file);
        EXPECT_EQ(machine.files().Exists(name), error != 0) << fs::path(name);
    }
}

TEST_F(FilesTest, KeepsANewFileWhenTheDeletedOneCloses) {
    machine.files().Write(u"C:\\a", "x");
    const HANDLE file = Open(u"C:\\a", GENERIC_READ, 7);
    EXPECT_TRUE(DeleteFileW(u"C:\\a"));
    // Puts a new file under the name while the old one is still open. Closing the old handle must
    // remove only the old file, so deletion can't go by name alone.
    machine.files().Write(u"C:\\a", "new");
    CloseHandle(file);
    EXPECT_EQ(machine.files().Read(u"C:\\a"), "new");
}

TEST_F(FilesTest, RejectsPathsThatLeadOutOfTheMachine) {
    // The folder that holds the drives. A path that climbs out of drive C would find "outside"
    // there, so the lookups below can't fail merely because nothing exists.
    const fs::path root = machine.files().NativePath(u"C:\\").parent_path();
    ASSERT_TRUE(fs::create_directory(root / "outside"));
    // Mixes both kinds of slash, dot segments behind the long path prefix, which Windows leaves
    // unresolved, and characters that aren't drive letters.
    for (const auto* name :
         {u"\\\\?\\C:\\..\\outside", u"\\\\?\\C:\\Windows/../../outside", u"\\\\?\\C:\\/etc/passwd",
          u"\\\\?\\/:\\etc\\passwd", u".:\\outside", u"C:\\..\\..\\outside"})
        EXPECT_EQ(GetFileAttributesW(name), INVALID_FILE_ATTRIBUTES) << fs::path(name);
}

TEST_F(FilesTest, ReportsErrorsOfTheRealDisk) {
    // The file can be seen in there, but the real system refuses to delete it, and that refusal
    // has to reach the caller.
    fs::create_directory_symlink("/proc/self", machine.files().NativePath(u"C:\\kept"));
    EXPECT_FALSE(DeleteFileW(u"C:\\kept\\status"));

    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // With a limit of 0 the process can't open any more files, so listing the folder fails. The
    // hard limit stays as it was, which allows raising the soft one again.
    const rlimit none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    WIN32_FIND_DATAW data;
    const HANDLE search = FindFirstFileW(u"C:\\*", &data);
    // Comes before the check, so that the test framework and the cleanup can open files again.
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_EQ(search, INVALID_HANDLE_VALUE);
}

TEST_F(FilesTest, MovesFilesAtOnceOrAtTheNextReboot) {
    machine.files().Write(u"C:\\a", "a");
    machine.files().Write(u"C:\\b", "b");
    EXPECT_FALSE(MoveFileW(u"C:\\a", u"C:\\b"));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_TRUE(MoveFileExW(u"C:\\a", u"C:\\b", MOVEFILE_REPLACE_EXISTING));
    EXPECT_EQ(machine.files().Read(u"C:\\b"), "a");
    // No target means deletion. The file must stay in place until the reboot carries it out.
    EXPECT_TRUE(MoveFileExW(u"C:\\b", nullptr, MOVEFILE_DELAY_UNTIL_REBOOT));
    EXPECT_TRUE(machine.files().Exists(u"C:\\b"));
    machine.Reboot();
    EXPECT_FALSE(machine.files().Exists(u"C:\\b"));
}

TEST_F(FilesTest, InheritsTheAccessListOfTheFolder) {
    machine.files().Write(u"C:\\closed\\a", "a");
    // The list is set on the folder after the file was written, and the file has none of its own,
    // so its access has to follow the folder's current list.
    machine.files().SetSecurity(u"C:\\closed", {.hasDacl = true, .entries = {{true, 3, 0x1F01FF, kUsers}}});
    EXPECT_EQ(Open(u"C:\\closed\\a", GENERIC_READ, 7), INVALID_HANDLE_VALUE);  // the system isn't in kUsers
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    machine.files().SetSecurity(u"C:\\closed",
                                {.hasDacl = true, .entries = {{true, 3, 0x1F01FF, kLocalSystem}}});
    const HANDLE file = Open(u"C:\\closed\\a", GENERIC_READ, 7);
    EXPECT_NE(file, INVALID_HANDLE_VALUE);
    CloseHandle(file);
}

TEST_F(FilesTest, KeepsUsersOutOfAClosedFolderAndItsMovedFiles) {
    machine.files().Write(u"C:\\closed\\a", "a");
    machine.files().Write(u"C:\\open\\b", "b");
    // A protected list takes nothing over from the parent folder, so the system's entry is the
    // only one and users are left without access.
    machine.files().SetSecurity(
        u"C:\\closed",
        {.hasDacl = true, .isProtected = true, .entries = {{true, 3, 0x1F01FF, kLocalSystem}}});
    // Returns 0 or the error of the call. The error is read while still acting as the user, before
    // the switch back can change it.
    const auto asUser = [&](auto call) {
        DWORD error = 0;
        machine.accounts().RunAs(u"User", [&] { error = call() ? 0 : GetLastError(); });
        return error;
    };
    const auto opens = [](const char16_t* name, DWORD disposition) {
        const HANDLE file = Open(name, GENERIC_READ, 7, disposition);
        // On failure nothing else is called, so the error of CreateFileW survives for asUser.
        return file != INVALID_HANDLE_VALUE && CloseHandle(file);
    };
    const auto isSeen = [](const char16_t* name) {
        return GetFileAttributesW(name) != INVALID_FILE_ATTRIBUTES;
    };
    EXPECT_EQ(asUser([&] { return opens(u"C:\\closed\\new", CREATE_NEW); }), ERROR_ACCESS_DENIED);
    EXPECT_EQ(asUser([&] { return isSeen(u"C:\\closed\\a"); }), ERROR_ACCESS_DENIED);
    EXPECT_EQ(asUser([&] { return isSeen(u"C:\\closed\\none"); }), ERROR_FILE_NOT_FOUND);
    // The user may use the source, so the denial comes from the target folder.
    EXPECT_EQ(asUser([&] { return MoveFileW(u"C:\\open\\b", u"C:\\closed\\b"); }), ERROR_ACCESS_DENIED);

    // A moved file keeps the access list it had in the old folder. The user can now see it through
    // the open folder but still can't read it.
    ASSERT_TRUE(MoveFileW(u"C:\\closed\\a", u"C:\\open\\a"));
    EXPECT_EQ(asUser([&] { return isSeen(u"C:\\open\\a"); }), 0u);
    EXPECT_EQ(asUser([&] { return opens(u"C:\\open\\a", OPEN_EXISTING); }), ERROR_ACCESS_DENIED);
    const HANDLE moved = Open(u"C:\\open\\a", WRITE_DAC, 0);
    // A list without entries would shut everybody out by itself. Together with the UNPROTECTED
    // flag it makes the file take over the entries of its new folder, and the user gets in.
    const ACL none{ACL_REVISION, 0, sizeof(ACL), 0, 0};
    EXPECT_EQ(SetSecurityInfo(moved, SE_FILE_OBJECT,
                              DACL_SECURITY_INFORMATION | UNPROTECTED_DACL_SECURITY_INFORMATION, nullptr,
                              nullptr, &none, nullptr),
              0u);
    CloseHandle(moved);
    EXPECT_EQ(asUser([&] { return opens(u"C:\\open\\a", OPEN_EXISTING); }), 0u);
}

TEST_F(FilesTest, ListsMatchingFilesInOrder) {
    // Written out of order and in mixed case, so the result below shows that listing sorts and
    // matches without regard to case.
    for (const auto* name : {u"C:\\s\\b.txt", u"C:\\s\\A.TXT", u"C:\\s\\c.msp"})
        machine.files().Write(name, "");
    WIN32_FIND_DATAW data;
    const HANDLE search = FindFirstFileExW(u"C:\\s\\*.txt", 0, &data, 0, nullptr, 0);
    EXPECT_EQ(std::u16string_view(data.cFileName), u"A.TXT");
    EXPECT_TRUE(FindNextFileW(search, &data));
    EXPECT_EQ(std::u16string_view(data.cFileName), u"b.txt");
    EXPECT_FALSE(FindNextFileW(search, &data));
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    FindClose(search);
    // Tells three failures apart: nothing matches in an existing folder, the folder is missing,
    // and a file stands where the folder should be.
    for (const auto& [pattern, error] :
         {std::pair{u"C:\\s\\*.x", 2u}, {u"C:\\t\\*", 3u}, {u"C:\\s\\b.txt\\*", 267u}}) {
        EXPECT_EQ(FindFirstFileW(pattern, &data), INVALID_HANDLE_VALUE);
        EXPECT_EQ(GetLastError(), error);
    }
}

TEST_F(FilesTest, CreatesTemporaryFilesWithNewNames) {
    WCHAR name[260];
    // Only the first three characters of the prefix are used, so "setup" becomes "set". A number
    // of 0 asks for a free one and creates the file, which is why the second call moves on to 2.
    for (const auto* expected : {u"C:\\Windows\\Temp\\set1.tmp", u"C:\\Windows\\Temp\\set2.tmp"}) {
        EXPECT_NE(GetTempFileNameW(u"C:\\Windows\\Temp\\", u"setup", 0, name), 0u);
        EXPECT_EQ(std::u16string_view(name), expected);
        EXPECT_TRUE(machine.files().Exists(name));
    }
    EXPECT_EQ(GetTempFileNameW(u"C:\\none", u"", 0, name), 0u);
    // The folder has 3 + 260 = 263 characters, more than the 260 that a result may take with its
    // terminator.
    EXPECT_EQ(GetTempFileNameW((u"C:\\" + std::u16string(260, u'x')).c_str(), u"", 0, name), 0u);
    EXPECT_EQ(GetLastError(), ERROR_BUFFER_OVERFLOW);
}

}  // namespace
}  // namespace winapi
