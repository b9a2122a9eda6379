/*
 * Tests path handling, folder walks, file loading, folder creation, file streams and the reading
 * of long texts. The FilesystemTest cases run on the simulated machine of the fixture: they write
 * files into it, arm failures of named Windows calls with machine.Fail, and compare result codes
 * and outputs. An armed failure is used up by the call it hits, so the same call can succeed right
 * afterwards. The PathsTest and ReadTextTest cases work on plain strings and need no machine.
 */
#include "tuva/windows/filesystem.h"

#include "read_text.h"
#include "testing/machine_fixture.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/file.h"
#include "tuva/windows/library.h"
#include "winapi/known_folders.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/shell.h"

namespace tuva::filesystem {
namespace {

using FilesystemTest = MachineFixture;

TEST(PathsTest, SplitsParentAndFileName) {
    struct Case {
        const char16_t *path, *parent, *name;
    };
    // The separator belongs to neither half, except that a root keeps its own: C:\a\f gives C:\a,
    // but C:\f gives C:\. A drive colon splits as well, and a trailing separator means an empty
    // name.
    for (const Case& c :
         {Case{u"C:\\f", u"C:\\", u"f"}, Case{u"C:\\a\\f", u"C:\\a", u"f"}, Case{u"a/b/", u"a/b", u""},
          Case{u"f", u"", u"f"}, Case{u"C:f", u"C:", u"f"}, Case{u"\\f", u"\\", u"f"}}) {
        EXPECT_EQ(GetParentPath(c.path), c.parent);
        EXPECT_EQ(GetFileName(c.path), c.name);
    }
}

TEST(PathsTest, ReturnsTheFileExtension) {
    // The dot in the folder a.b must not count for setup, which has no extension of its own; among
    // several dots in a name the last one decides.
    for (const auto& [path, extension] :
         {std::pair{u"C:\\a.b\\setup.tar.gz", u"gz"}, {u"C:\\a.b\\setup", u""}})
        EXPECT_EQ(GetFileExtension(path), extension);
}

TEST_F(FilesystemTest, FindsTheFolderOfTheProgram) {
    string16_t folder;
    EXPECT_EQ(windows::GetExecutableDirectory(folder), sOk);
    EXPECT_EQ(folder, u"C:\\Program Files\\Product");
}

TEST(PathsTest, JoinsPaths) {
    const auto join = [](string16_t path, std::u16string_view component) {
        PathAppend(path, component);
        return path;
    };
    EXPECT_EQ(join(u"dir", u"x"), u"dir\\x");
    // A separator of either kind is enough, so no second one is added and the slash is not
    // converted.
    EXPECT_EQ(join(u"dir/", u"x"), u"dir/x");
    EXPECT_EQ(join(u"", u"x"), u"x");
    EXPECT_EQ(join(u"dir", u""), u"dir");
    string16_t name = u"a.msp";
    PrependFolder(name, u"");
    EXPECT_EQ(name, u"a.msp");
    PrependFolder(name, u"C:\\P\\");
    EXPECT_EQ(name, u"C:\\P\\a.msp");
    string16_t empty;
    // An empty path gets a separator too and so becomes a root. PrependFolder must not do this
    // with an empty folder, or a.msp would turn into \a.msp.
    EnsureTrailingSeparator(empty);
    EXPECT_EQ(empty, u"\\");
}

TEST(PathsTest, NormalizesPathsWithoutLeavingTheRoot) {
    struct Case {
        const char16_t *path, *normal;
    };
    for (const Case& c :
         {Case{u"a\\.\\b\\..\\c", u"a\\c"}, Case{u"..\\..\\x", u"..\\..\\x"}, Case{u"a\\..\\..\\x", u"..\\x"},
          Case{u"C:\\a\\..\\..\\b", u"C:\\b"}, Case{u"C:/a/..", u"C:\\"}, Case{u"a\\..", u"."},
          Case{u"C:", u"C:"}, Case{u"a//b/", u"a\\b"}, Case{u"\\..\\a", u"\\a"}, Case{u"", u""},
          Case{u"\\\\server\\share\\..\\..\\f", u"\\\\server\\share\\f"},
          Case{u"\\\\server\\share", u"\\\\server\\share"}, Case{u"\\\\?\\C:\\a\\..\\..\\f", u"\\\\?\\C:\\f"},
          Case{u"\\\\?\\UNC\\server\\share\\..\\f", u"\\\\?\\UNC\\server\\share\\f"}}) {
        string16_t path = c.path;
        NormalizePath(path);
        EXPECT_EQ(path, c.normal);
    }
}

TEST_F(FilesystemTest, WalksATreeFolderByFolder) {
    machine.files().Write(u"C:\\T\\sub\\deep\\f.txt", "1");
    machine.files().Write(u"C:\\T\\z.txt", "2");
    const auto walk = [](std::uint32_t levels) {
        std::vector<std::u16string> entries;
        RecursiveDirectoryIterator entry;
        EXPECT_EQ(entry.Open(u"C:\\T", levels), sOk);
        // Open already stands on the first entry, so the loop must read before it calls Next.
        do {
            entries.push_back(std::u16string(entry.CurrentDirectory().substr(3)) + u"|" +
                              entry.Current()->data().cFileName);
        } while (entry.Next() == sOk);
        EXPECT_EQ(entry.Current(), nullptr);
        EXPECT_EQ(entry.Next(), sFalse);
        return entries;
    };
    // With two levels, sub is entered and gets no line of its own, while deep lies at the limit
    // and is listed as a plain entry. With one level the same happens to sub.
    EXPECT_EQ(walk(2), (std::vector<std::u16string>{u"T|.", u"T|..", u"T\\sub|.", u"T\\sub|..",
                                                    u"T\\sub|deep", u"T|z.txt"}));
    EXPECT_EQ(walk(1), (std::vector<std::u16string>{u"T|.", u"T|..", u"T|sub", u"T|z.txt"}));

    std::vector<string16_t> files;
    // The trailing dot component is accepted but must not show up in the collected paths.
    EXPECT_EQ(CollectFiles(nullptr, u"C:\\T\\.", files), sOk);
    EXPECT_EQ(files, (std::vector<string16_t>{u"C:\\T\\sub\\deep\\f.txt", u"C:\\T\\z.txt"}));
    EXPECT_EQ(CollectFiles(nullptr, u"C:\\missing", files), ePathNotFound);
    EXPECT_EQ(CollectFiles(nullptr, u"", files), eInvalidPathName);
}

TEST_F(FilesystemTest, TracesTheContentOfAFolder) {
    machine.files().Write(u"C:\\T\\sub\\f.txt", "");
    TraceDirectoryContent(tracer.get(), u"C:\\T", 1);
    TraceDirectoryContent(tracer.get(), u"C:\\missing");
    // The two dot entries count as items, hence 3 in total. A folder that cannot be listed leaves
    // a line in the trace instead of an exception.
    EXPECT_EQ(tracer->lines(),
              (std::vector<std::string>{"Directory C:\\T content is", "C:\\T\\.", "C:\\T\\..", "C:\\T\\sub",
                                        "Total 3 items in C:\\T", "Directory C:\\missing content is",
                                        "Enumeration failed, res = 80010103"}));
}

TEST_F(FilesystemTest, FindsFoldersByNumberOnlyOnOlderSystems) {
    using namespace winapi;
    EXPECT_EQ(GetKnownFolderPath(FOLDERID_SystemX86), u"C:\\Windows\\SysWOW64");
    EXPECT_THROW(GetKnownFolderPath({}), CheckFailedException);
    // While the export exists, its error is final: the lookup by number must not hide it. That
    // lookup takes over once the export is removed below.
    machine.Fail("SHGetKnownFolderPath", {.error = 5});
    EXPECT_THROW(GetKnownFolderPath(FOLDERID_Windows), CheckFailedException);

    machine.modules().RemoveExport(u"shell32.dll", "SHGetKnownFolderPath");
    EXPECT_EQ(GetKnownFolderPath(FOLDERID_Windows), u"C:\\Windows");
    EXPECT_EQ(Guarded(nullptr, [] { GetKnownFolderPath({}); }), eNotFound);
}

TEST_F(FilesystemTest, ListsFoldersWithLongPaths) {
    // Six rounds of 51 characters after the first two give 308, more than the classic limit of
    // 260.
    string16_t folder = u"C:";
    while (folder.size() < 300) folder += u"\\" + string16_t(50, u'd');
    machine.files().Write(folder + u"\\f", "");
    machine.Fail("FindFirstFileExW", {.error = winapi::ERROR_ACCESS_DENIED, .about = "\\\\?\\C:\\ddd"});
    FindHandle search;
    EXPECT_EQ(search.FindFirst(folder), eAccessDenied);
    // The search yields the two dot entries before f, which is why two more steps are needed.
    EXPECT_EQ(search.FindFirst(folder), sOk);
    EXPECT_EQ(search.FindNext(), sOk);
    EXPECT_EQ(search.FindNext(), sOk);
    EXPECT_EQ(search.GetFileName(), u"f");
    EXPECT_EQ(search.FindNext(), sFalse);
}

TEST_F(FilesystemTest, ChecksWhetherAPathExists) {
    machine.files().Write(u"C:\\a\\f", "");
    EXPECT_EQ(IsExists(u"C:\\a\\f"), sOk);
    EXPECT_EQ(IsExists(u"C:\\a\\g"), sFalse);
    // A missing parent folder also counts as a plain no, whereas other errors are passed on.
    EXPECT_EQ(IsExists(u"C:\\b\\f"), sFalse);
    machine.Fail("GetFileAttributesW", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(IsExists(u"C:\\a\\f"), eAccessDenied);
    EXPECT_EQ(GetFolderPath(winapi::CSIDL_WINDOWS), u"C:\\Windows");
    EXPECT_THROW(GetFolderPath(99), CheckFailedException);
}

TEST_F(FilesystemTest, LoadsAFileCompletelyOrNotAtAll) {
    const vector_t<std::uint8_t> kBytes{'a', 'b', 'c'};
    vector_t<std::uint8_t> content;
    machine.files().Write(u"C:\\three", "abc");
    // The limit itself is excluded: three bytes pass with 4 but throw with 3.
    EXPECT_EQ(LoadFileContents(u"C:\\three", content, 4), sOk);
    EXPECT_EQ(content, kBytes);

    EXPECT_THROW(std::ignore = LoadFileContents(u"C:\\three", content, 3), CheckFailedException);
    EXPECT_EQ(LoadFileContents(u"C:\\none", content, 4), eFileNotFound);
    // A read that delivers two of the three bytes reports no error by itself, so the loader has to
    // compare the counts.
    machine.Fail("ReadFile", {.transfer = 2});
    EXPECT_EQ(LoadFileContents(u"C:\\three", content, 4), eUnexpected);
    machine.Fail("ReadFile", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(LoadFileContents(u"C:\\three", content, 4), eAccessDenied);
    // Neither the exception nor the failed loads may have touched the bytes from the first load.
    EXPECT_EQ(content, kBytes);

    machine.files().Write(u"C:\\empty", "");
    // An empty file is a success and replaces the earlier bytes.
    EXPECT_EQ(LoadFileContents(u"C:\\empty", content, 1), sOk);
    EXPECT_TRUE(content.empty());
}

TEST_F(FilesystemTest, CreatesFoldersWithTheirParents) {
    // The repeated path and the bare root exist already, which must count as success.
    for (const auto* path :
         {u"C:\\a\\b\\c", u"C:\\a\\b\\c", u"C:\\", u"C:/d/e/", u"\\\\?\\C:\\f\\g", u"C:\\h\\\\i"}) {
        EXPECT_EQ(CreateDirectories(path), sOk);
        EXPECT_EQ(IsExists(path), sOk);
    }
    machine.files().Write(u"C:\\file", "");
    EXPECT_EQ(CreateDirectories(u"C:\\file"), eAlreadyExists);
    EXPECT_TRUE(Failed(CreateDirectories(u"C:\\file\\a\\b")));
    EXPECT_EQ(CreateDirectories(u"Q:\\a\\b"), ePathNotFound);
    EXPECT_EQ(CreateDirectories(u""), eInvalidArgument);
    // The refusal comes at the third call, so an error late in the sequence must still reach the
    // caller.
    machine.Fail("CreateDirectoryW", {.error = winapi::ERROR_ACCESS_DENIED, .call = 3});
    EXPECT_EQ(CreateDirectories(u"C:\\x\\y"), eAccessDenied);
}

TEST_F(FilesystemTest, ReadsAndWritesAFileAsAStream) {
    InterfacePtr<IIO> file;
    EXPECT_EQ(File::Open(u"C:\\f", kRead, Disposition::OpenExisting, file), eFileNotFound);
    EXPECT_EQ(file, nullptr);
    ASSERT_EQ(File::Open(u"C:\\f", kRead | kWrite | kShareRead, Disposition::CreateNew, file), sOk);
    std::uint32_t count = 0;
    EXPECT_EQ(file->Write("0123456789", 10, count), sOk);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(file->SetSize(4), sOk);
    std::uint64_t size = 0, position = 0;
    EXPECT_EQ(file->GetSize(size), sOk);
    EXPECT_EQ(size, 4);
    EXPECT_EQ(file->Tell(position), sOk);
    // Shortening the file to 4 bytes does not move the position, which stays at 10, beyond the
    // end.
    EXPECT_EQ(position, 10);
    // Two before the end of 0123 is position 2, so the read returns 23.
    EXPECT_EQ(file->Seek(SeekOrigin::End, -2, nullptr), sOk);
    char rest[8];
    EXPECT_EQ(file->Read(rest, sizeof(rest), count), sOk);
    EXPECT_EQ(std::string_view(rest, count), "23");
    // The end of the file is no error: the read succeeds with a count of 0.
    EXPECT_EQ(file->Read(rest, sizeof(rest), count), sOk);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(file->Seek(SeekOrigin{3}, 0, nullptr), eInvalidArgument);

    InterfacePtr<IIO> second;
    // The first stream shares reading but not writing. The next attempt succeeds because it asks
    // just for reading and itself shares the writing that the first stream already holds.
    EXPECT_EQ(File::Open(u"C:\\f", kWrite, Disposition::OpenExisting, second), eSharingViolation);
    EXPECT_EQ(File::Open(u"C:\\f", kRead | kShareRead | kShareWrite, Disposition::OpenExisting, second), sOk);
    EXPECT_EQ(second->SetSize(0), eAccessDenied);
}

TEST_F(FilesystemTest, ReadsLongModuleNamesCompletely) {
    // The whole path has 2 + 201 + 201 + 7 = 411 characters, so a buffer of 260 would cut it off.
    const string16_t part = u"\\" + string16_t(200, u'd');
    const string16_t path = u"C:" + part + part + u"\\bl.dll";
    machine.files().Write(path, winapi::MakeImageFile({}));
    windows::Module module;
    ASSERT_EQ(windows::LoadModule(path, module), sOk);
    string16_t name;
    EXPECT_EQ(windows::GetModuleFileName(module.get(), name), sOk);
    EXPECT_EQ(name, path);
    void (*symbol)();
    EXPECT_EQ(windows::GetModuleSymbol(module.get(), "none", symbol), eSymbolNotFound);
    EXPECT_EQ(windows::LoadModule(u"C:\\none.dll", module), eFileNotFound);
}

TEST(ReadTextTest, FailsWhenTheTextKeepsGrowing) {
    string16_t text = u"kept";
    int calls = 0;
    // Asks for one character more than it is offered, so no buffer is ever large enough and the
    // retries have to end by count.
    const auto grow = [&](winapi::WCHAR*, winapi::DWORD size) { return ++calls, size + 1; };
    EXPECT_EQ(windows::ReadText(text, grow), eBufferTooSmall);
    EXPECT_EQ(calls, 5);
    EXPECT_EQ(text, u"kept");
}

}  // namespace
}  // namespace tuva::filesystem
