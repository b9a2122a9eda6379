#include "bl/cabinet/cab_extractor.h"

#include <random>

#include "testing/machine_fixture.h"
#include "tuva/text.h"
#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine/cabinet.h"
#include "winapi/machine/files.h"

namespace bl::cabinet {
namespace {

using namespace testing;
using winapi::CabinetCompression;

constexpr char16_t kCab[] = u"C:\\two  blanks\\a b.cab";
constexpr char16_t kFolder[] = u"C:\\out";

std::string Noise(std::size_t size) {
    std::mt19937 random(7);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

struct CabExtractorTest : MachineFixture {
    void Write(std::span<const winapi::CabinetFile> files,
               CabinetCompression how = CabinetCompression::MsZip) {
        machine.files().Write(kCab, MakeCabinet(files, how));
    }
    void Write(std::initializer_list<const char*> names) {
        std::vector<winapi::CabinetFile> files;
        for (const char* name : names) files.push_back({name, name});
        Write(files);
    }
    std::string Text(const CabinetError& error) {
        return tuva::testing::Traced([&](auto& out) { out << error; });
    }
    // Returns the names and sizes of the extracted files, or the error.
    std::string ToMemory(const CabFileFilter& filter = nullptr) {
        std::vector<CabFileEntry> files{{u"old", {}}};
        const CabinetError error = extractor->ExtractToMemory(kCab, files, filter);
        if (error.hasError) {
            EXPECT_EQ(files.size(), 1u);
            EXPECT_EQ(files[0].name, u"old");
            return Text(error);
        }
        std::string names;
        for (const CabFileEntry& file : files)
            names += std::string(tuva::text::Utf16ToUtf8(file.name)) + ":" +
                     std::to_string(file.data.size()) + " ";
        return names;
    }
    CabinetError ToFolder() { return extractor->ExtractToFolder(kCab, kFolder, nullptr); }

    const std::unique_ptr<CabExtractor> extractor = CreateCabExtractor();
};

TEST_F(CabExtractorTest, ExtractsCabinetsFromOtherTools) {
    const winapi::CabinetFile files[] = {{"empty", ""},
                                         {"a.txt", "hello"},
                                         {"noise.bin", Noise(100'000)},
                                         {"zeros", std::string(100'000, '\0')}};
    const auto folder = machine.files().NativePath(u"C:\\packed");
    for (const auto& [name, bytes] : files)
        machine.files().Write(u"C:\\packed\\" + std::u16string(name.begin(), name.end()), bytes);
    const auto run = [&](const std::string& command) {
        return std::system(("cd '" + folder.string() + "' && " + command + " >/dev/null 2>&1").c_str());
    };
    const auto check = [&](std::u16string_view cabinet) {
        const std::string bytes = machine.files().Read(cabinet);
        EXPECT_FALSE(extractor->ExtractToFolder(cabinet, u"C:\\a", nullptr).hasError);
        EXPECT_FALSE(extractor->ExtractFromMemory(bytes, u"C:\\b", nullptr).hasError);
        std::vector<CabFileEntry> entries;
        EXPECT_FALSE(extractor->ExtractToMemory(cabinet, entries, nullptr).hasError);
        ASSERT_EQ(entries.size(), std::size(files));
        for (std::size_t at = 0; at < std::size(files); ++at) {
            const auto& [name, content] = files[at];
            EXPECT_EQ(std::string(tuva::text::Utf16ToUtf8(entries[at].name)), name);
            EXPECT_EQ(std::string(entries[at].data.begin(), entries[at].data.end()), content);
            for (const char16_t* out : {u"C:\\a\\", u"C:\\b\\"})
                EXPECT_EQ(machine.files().Read(out + std::u16string(entries[at].name)), content);
        }
    };
    for (const char* options : {"-c", "-cz"}) {
        SCOPED_TRACE(options);
        ASSERT_EQ(run(std::string("gcab ") + options + " theirs.cab empty a.txt noise.bin zeros"), 0);
        check(u"C:\\packed\\theirs.cab");
    }
    for (const auto how : {CabinetCompression::None, CabinetCompression::MsZip}) {
        machine.files().Write(u"C:\\packed\\ours.cab", MakeCabinet(files, how));
        EXPECT_EQ(run("cabextract -t ours.cab"), 0);
        check(u"C:\\packed\\ours.cab");
    }
}

TEST_F(CabExtractorTest, PassesEveryFileToFiltersAndVisitors) {
    Write({"\\Data\\a", "b", "\xC3\xA4"});
    EXPECT_EQ(ToMemory(), "\\Data\\a:7 b:1 \xC3\xA4:2 ");
    EXPECT_EQ(ToMemory([](auto, std::int64_t size) { return size == 1; }), "b:1 ");
    EXPECT_EQ(ToMemory([](auto...) { return false; }), "");

    std::vector<std::u16string> seen;
    const auto visit = [&](std::size_t most) {
        return Text(extractor->EnumerateFiles(kCab, [&](std::u16string_view name, std::int64_t) {
            return seen.emplace_back(name), seen.size() < most;
        }));
    };
    EXPECT_EQ(visit(9), "No cabinet error found");
    EXPECT_EQ(visit(4), "Cabinet error - native code: 0, FDI code: 11(Aborted)");
    EXPECT_THAT(seen, ElementsAre(u"\\Data\\a", u"b", u"\u00E4", u"\\Data\\a"));
    // A filter may read a cabinet itself.
    EXPECT_EQ(ToMemory([&](auto...) { return ToMemory([](auto...) { return false; }).empty(); }),
              "\\Data\\a:7 b:1 \xC3\xA4:2 ");
}

TEST_F(CabExtractorTest, WritesNothingOutsideTheFolder) {
    const struct {
        const char* name;
        const char16_t* path;  // null: rejected
    } cases[] = {
        {"\\x", u"C:\\out\\x"},
        {"//a/x", u"C:\\out\\x"},
        {"C:x", u"C:\\out\\x"},
        {"C:\\a\\x", u"C:\\out\\a\\x"},
        {"\\\\?\\C:\\x", u"C:\\out\\x"},
        {"\\??\\C:\\x", u"C:\\out\\x"},
        {"\\\\server\\share\\x", u"C:\\out\\share\\x"},
        {"..\\x", nullptr},
        {"a/../../x", nullptr},
        {"\\..\\x", nullptr},
        {"C:..\\x", nullptr},
        {"C:D:\\x", nullptr},
        {"\\", nullptr},
    };
    for (const auto& [name, path] : cases) {
        SCOPED_TRACE(name);
        Write({name, "after"});
        EXPECT_EQ(ToFolder().hasError, !path);
        if (path) EXPECT_EQ(machine.files().Read(path), name);
        EXPECT_EQ(machine.files().Exists(u"C:\\out\\after"), path != nullptr);
        EXPECT_FALSE(machine.files().Exists(u"C:\\x"));
        std::filesystem::remove_all(machine.files().NativePath(kFolder));
    }
}

TEST_F(CabExtractorTest, ReportsTheReasonForAFailure) {
    EXPECT_EQ(ToMemory(), "Cabinet error - native code: 2, FDI code: 0(No error)");
    machine.files().Write(kCab, "rubbish");
    EXPECT_EQ(ToMemory(), "Cabinet error - native code: 0, FDI code: 2(Not a cabinet)");
    Write({"a"});
    std::string bytes = machine.files().Read(kCab);
    const auto damage = [&](std::size_t at, char value) {
        std::string damaged = bytes;
        damaged[at] = value;
        machine.files().Write(kCab, damaged);
        return ToMemory();
    };
    EXPECT_THAT(damage(25, 2), HasSubstr("3(Unknown cabinet version)"));
    EXPECT_THAT(damage(42, 9), HasSubstr("6(Unknown compression type)"));
    EXPECT_THAT(damage(bytes.size() - 1, 9), HasSubstr("4(Corrupt cabinet)"));

    Write({"ok", "\xFF"});
    EXPECT_EQ(ToMemory(), "Cabinet error - native code: -2147467259, FDI code: 0(No error)");
    EXPECT_THAT(tracer->lines(),
                Contains("Extraction failed from C:\\two  blanks\\a b.cab, err: bad conversion"));

    Write({"a", "b", "c"});
    machine.Fail("WriteFile", {.error = 112, .call = 2});
    EXPECT_EQ(ToFolder().nativeError, 112);
    EXPECT_EQ(machine.files().Read(u"C:\\out\\a"), "a");
    EXPECT_FALSE(machine.files().Exists(u"C:\\out\\c"));
    machine.files().Write(u"C:\\file", "");
    EXPECT_EQ(extractor->ExtractToFolder(kCab, u"C:\\file\\x", nullptr).nativeError & 0x20000000, 0x20000000);

    machine.Fail("LoadLibraryW", {.error = 126, .about = "cabinet.dll"});
    EXPECT_EQ(CreateCabExtractor(), nullptr);
}

TEST_F(CabExtractorTest, ExtractsNoIncompleteFilesFromASet) {
    constexpr char kHasPrevious = 1, kHasNext = 2;
    const winapi::CabinetFile files[] = {{"a", "a"}, {"b", "b"}};
    const auto read = [&](char neighbour, std::size_t folderIndexAt, std::string_view folderIndex) {
        std::string bytes = MakeCabinet(files);
        bytes.replace(folderIndexAt, 2, folderIndex);
        bytes[30] = neighbour;
        const std::string name("x.cab\0d", 8);  // the names of the other cabinet and its disk
        bytes.insert(36, name);
        for (const std::size_t offset : {16, 44})
            bytes[offset] = static_cast<char>(bytes[offset] + name.size());
        if (neighbour == kHasNext) bytes[72] = 1;  // 64 KB more than this cabinet contains
        machine.files().Write(kCab, bytes);
        return ToMemory();
    };
    EXPECT_THAT(read(kHasNext, 70, "\xFE\xFF"), HasSubstr("11(Aborted)"));
    EXPECT_EQ(read(kHasPrevious, 52, "\xFD\xFF"), "");
}

TEST_F(CabExtractorTest, ReplacesFilesThatAreInUse) {
    Write({"x"});
    machine.files().Write(u"C:\\out\\x", "old");
    const winapi::HANDLE reader = winapi::CreateFileW(u"C:\\out\\x", winapi::GENERIC_READ,
                                                      winapi::FILE_SHARE_READ | winapi::FILE_SHARE_DELETE,
                                                      nullptr, winapi::OPEN_EXISTING, 0, {});
    const auto count = [&] {
        return std::ranges::distance(
            std::filesystem::directory_iterator(machine.files().NativePath(kFolder)));
    };
    machine.Fail("MoveFileExW", {.error = 5});
    EXPECT_EQ(ToFolder().nativeError, 5);
    machine.Fail("CreateFileW", {.error = 112, .call = 2, .about = "out\\x"});
    EXPECT_EQ(ToFolder().nativeError, 112);
    EXPECT_EQ(machine.files().Read(u"C:\\out\\x"), "old");
    EXPECT_EQ(count(), 1);

    EXPECT_FALSE(ToFolder().hasError);
    EXPECT_EQ(machine.files().Read(u"C:\\out\\x"), "x");
    EXPECT_EQ(count(), 2);
    winapi::CloseHandle(reader);
    machine.Reboot();
    EXPECT_EQ(count(), 1);
}

// Accepts any result, as long as nothing is written outside the folder.
TEST_F(CabExtractorTest, SurvivesDamagedCabinets) {
    const winapi::CabinetFile files[] = {{"\\a\\b.txt", std::string(40'000, 'x')}, {"c", Noise(2'000)}};
    std::mt19937 random(11);
    for (const auto how : {CabinetCompression::None, CabinetCompression::MsZip}) {
        const std::string whole = MakeCabinet(files, how);
        for (int round = 0; round < 150; ++round) {
            std::string bytes = whole;
            if (round % 4 == 0) bytes.resize(random() % bytes.size());
            // Damage the first bytes more often than others, because they determine how the rest is read.
            for (int change = round % 4; change > 0; --change)
                bytes[random() % (change == 1 ? bytes.size() : 110)] = static_cast<char>(random());
            machine.files().Write(kCab, bytes);
            ToMemory();
            std::ignore = extractor->ExtractFromMemory(bytes, kFolder, nullptr);
        }
    }
    for (const auto& entry : std::filesystem::directory_iterator(machine.files().NativePath(u"C:\\")))
        EXPECT_THAT(entry.path().filename().string(),
                    AnyOf("Windows", "Program Files", "ProgramData", "Program Files (x86)", "Users", "out",
                          "two  blanks"));
}

}  // namespace
}  // namespace bl::cabinet
