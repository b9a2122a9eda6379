#include "zip_writer.h"

#include <random>

#include "disk.h"
#include "report_folders.h"
#include "testing/machine_fixture.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/clock.h"
#include "winapi/open_files.h"

namespace bl::error_reports {
namespace {

constexpr char16_t kArchive[] = u"C:\\a.zip";
constexpr char16_t kSource[] = u"C:\\Logs\\trace.etl";

struct ZipWriterTest : MachineFixture {
    ZipWriterTest() { Disk().Write(kSource, "0123456789"); }

    bool cancel = false;
    ZipWriter writer{tracer.get(), [this] { return cancel; }};
};

TEST_F(ZipWriterTest, AddsFilesAndChunksToAnExistingArchive) {
    machine.clock().SetZone({.Bias = -60});
    ASSERT_TRUE(writer.Open(kArchive, false));
    EXPECT_FALSE(writer.AddFile(u"C:\\missing", {}));
    EXPECT_TRUE(writer.AddFile(kSource, u"Logs\\\u00E4\xD800"));
    EXPECT_TRUE(writer.Close());

    EXPECT_FALSE(writer.Open(kArchive, true));
    ASSERT_TRUE(writer.Open(kArchive, false));
    const FileChunk chunks[] = {{0, 2}, {7, 100}};
    EXPECT_TRUE(writer.AddFileChunks(OpenFileForReadWrite(kSource), u"trace.etl", chunks, false));
    EXPECT_TRUE(writer.AddText(u"text", "abc"));
    EXPECT_TRUE(writer.Close());

    unz_file_info64 last;
    EXPECT_EQ(Unpack(kArchive, &last), (Entries{{"Logs\\\u00E4\uFFFD", "0123456789"},
                                                {"trace.etl.chunk0", "01"},
                                                {"trace.etl.chunk1", "789"},
                                                {"text", "abc"}}));
    EXPECT_EQ(last.flag & 0x800, 0x800u);
    EXPECT_EQ(last.compression_method, 8u);
    EXPECT_EQ(last.dosDate, 0x5C255000u);  // 2026-01-05 10:00
}

// A network share may refuse the right to change permissions.
TEST_F(ZipWriterTest, RequestsExtraAccessRightsOnlyIfAsked) {
    const auto changeAccess = [&] {
        return winapi::SetSecurityInfo(writer.archive().get(), winapi::SE_FILE_OBJECT,
                                       winapi::DACL_SECURITY_INFORMATION, nullptr, nullptr, nullptr, nullptr);
    };
    ASSERT_TRUE(writer.Open(kArchive, true));
    EXPECT_EQ(changeAccess(), winapi::ERROR_ACCESS_DENIED);
    writer.Discard();
    ASSERT_TRUE(writer.Open(kArchive, true, winapi::WRITE_DAC));
    EXPECT_EQ(changeAccess(), 0u);
}

TEST_F(ZipWriterTest, UsesZip64ForEntriesFrom0xFFFFFFFFBytes) {
    for (const auto& [size, extraBytes] : {std::pair{0xFFFFFFFEull, 0}, {0xFFFFFFFFull, 20}}) {
        const tuva::string16_t path = extraBytes ? u"C:\\large.zip" : u"C:\\small.zip";
        const FileChunk chunk{0, size};
        ASSERT_TRUE(writer.Open(path, true) &&
                    writer.AddFileChunks(OpenFileForReadWrite(kSource), u"x", {&chunk, 1}, true) &&
                    writer.Close());
        EXPECT_EQ(Disk().Read(path).at(28), extraBytes);
    }
}

TEST_F(ZipWriterTest, RejectsEntriesAfterACancelOrFailure) {
    PutLink(u"C:\\Logs\\link", kSource);
    for (const bool byCancel : {true, false}) {
        ASSERT_TRUE(writer.Open(kArchive, false));
        EXPECT_TRUE(writer.AddFile(u"C:\\Logs\\link", {}, Links::Follow));
        cancel = byCancel;
        EXPECT_FALSE(writer.AddFile(byCancel ? kSource : u"C:\\Logs\\link", {}));
        cancel = false;
        EXPECT_FALSE(writer.AddFile(kSource, {}));
        EXPECT_TRUE(writer.Close());
    }
    EXPECT_EQ(Unpack(kArchive), (Entries{{"link", "0123456789"}, {"trace.etl", ""}, {"link", "0123456789"}}));
}

TEST_F(ZipWriterTest, ReportsEveryFailedReadWriteAndSeek) {
    std::string noise(70'000, '\0');  // more than the library buffers
    std::ranges::generate(noise, std::minstd_rand());
    Disk().Write(kSource, noise);
    const auto pack = [&] {
        ZipWriter fresh(tracer.get());
        const bool packed = fresh.Open(kArchive, true) && fresh.AddFile(kSource, {}) && fresh.Close();
        fresh.Discard();
        return packed;
    };
    ASSERT_TRUE(pack());
    EXPECT_EQ(Unpack(kArchive), (Entries{{"trace.etl", noise}}));
    std::filesystem::remove(Disk().NativePath(kArchive));

    const auto calls = winapi::CountCalls();
    for (const char* function : {"WriteFile", "SetFilePointerEx", "ReadFile"}) {
        for (int call = 1; call <= calls.at(function); ++call) {
            machine.Fail(function, {.error = 112, .call = call});
            EXPECT_FALSE(pack()) << function << " " << call;
            ASSERT_FALSE(Disk().Exists(kArchive));
        }
    }
    machine.Fail("WriteFile", {.transfer = 1});
    EXPECT_FALSE(pack());
}

}  // namespace
}  // namespace bl::error_reports
