/*
 * Runs UnzipToFolder against a simulated machine and checks its result together with the files
 * that are then on the simulated disk. The fixture stores archive bytes as a file and unpacks that
 * file, while the tests build whole and damaged archives, and some whose names lead out of the
 * folder. Without a destination, the same call checks an archive and writes nothing.
 */
#include "zip_extraction.h"

#include "testing/machine_fixture.h"
#include "testing/ui_update.h"
#include "winapi/machine/files.h"

namespace bl::updatable_ui {
namespace {

struct ZipExtractionTest : MachineFixture {
    bool Unzip(std::string_view archive, std::optional<std::u16string_view> destination = u"C:\\out") {
        machine.files().Write(u"C:\\x.zip", archive);
        return UnzipToFolder(tracer.get(), u"C:\\x.zip", destination);
    }
    std::string Read(std::u16string_view name) {
        return machine.files().Read(u"C:\\out\\" + std::u16string(name));
    }
};

TEST_F(ZipExtractionTest, ExtractsFilesAndFoldersOfAnySizeAndName) {
    const std::string large(100'000, 'x');
    EXPECT_TRUE(Unzip(vesp::MakeZip({{"UI/main.html", "new"}, {"leer/", ""}, {"\xC3\xBC.txt", large}})));
    EXPECT_EQ(Read(u"UI\\main.html"), "new");
    EXPECT_EQ(Read(u"\u00FC.txt"), large);
    EXPECT_TRUE(machine.files().Exists(u"C:\\out\\leer"));
    // The entry that exists already must make the call fail, and its old content must survive.
    EXPECT_FALSE(Unzip(vesp::MakeZip({{"a", "1"}, {"UI/main.html", "newer"}})))
        << "UI/main.html already exists";
    EXPECT_EQ(Read(u"UI\\main.html"), "new");
}

TEST_F(ZipExtractionTest, DetectsDamagedArchives) {
    const std::string whole = vesp::MakeZip({{"a", "some content"}});
    std::string otherChecksum = whole, otherSize = whole;
    // Finds the entry's record in the central directory, where the CRC-32 starts at byte 16 and
    // the uncompressed size at byte 24.
    const std::size_t entry = whole.find("PK\1\2");
    otherChecksum[entry + 16] ^= 1;
    // The content has 12 bytes, so the record now claims 13.
    otherSize[entry + 24] += 1;
    const std::tuple<const char*, std::string, bool> cases[] = {
        {"whole", whole, true},
        {"without entries", vesp::MakeZip({}), true},
        {"no archive", "PK", false},
        {"cut off", whole.substr(0, whole.size() / 2), false},
        {"wrong checksum", otherChecksum, false},
        {"wrong size", otherSize, false},
    };
    for (const auto& [name, archive, expected] : cases) {
        EXPECT_EQ(Unzip(archive, std::nullopt), expected) << name;
        EXPECT_FALSE(machine.files().Exists(u"C:\\out"));
    }
    EXPECT_FALSE(Unzip(otherChecksum));
}

TEST_F(ZipExtractionTest, WritesNothingOutsideTheFolder) {
    machine.files().MakeFolder(u"C:\\out");
    // From C:\out\a, the second name goes up two folders, so it also aims at C:\x.txt. "C:x.txt"
    // has a drive but no root.
    for (const char* name : {"../x.txt", "a/..\\..\\x.txt", "/x.txt", "\\x.txt", "C:x.txt", "C:\\x.txt"}) {
        EXPECT_FALSE(Unzip(vesp::MakeZip({{name, "evil"}}))) << name;
        EXPECT_FALSE(machine.files().Exists(u"C:\\x.txt")) << name;
    }
}

TEST_F(ZipExtractionTest, FailsWhenTheDiskIsFull) {
    machine.Fail("WriteFile", {.error = 112, .about = "a"});
    EXPECT_FALSE(Unzip(vesp::MakeZip({{"a", "1"}})));
}

}  // namespace
}  // namespace bl::updatable_ui
