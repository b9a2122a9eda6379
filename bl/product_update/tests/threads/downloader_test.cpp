#include <filesystem>

#include "file_downloader.h"
#include "setup_test.h"

namespace bl::product_update {
namespace {

struct DownloaderTest : SetupTest {
    // Returns the status, and the content of the file afterwards.
    std::pair<std::uint32_t, std::string> Download() {
        FileDownloader(*locator, tracer).Download(u"https://a.example/b", kProgram, status);
        return {status, machine.files().Read(kProgram)};
    }
};

TEST_F(DownloaderTest, ResumesDownloadsAndRejectsUnsignedFiles) {
    const std::string half = kSetup.substr(0, 9), rest = kSetup.substr(9);
    const struct {
        std::string before;
        int answer;
        std::string body;
        std::uint32_t status;
        std::string after;
        int requests = 1;
    } cases[] = {
        {"", 200, kSetup, kDownloaded, kSetup},
        {kSetup, 200, kSetup, kDownloaded, kSetup, 0},
        {half, 206, rest, kDownloaded, kSetup},
        {half, 200, "changed", kBadSignature, ""},
        {half, 404, "no such page", kDistributiveNotFound, half},
        {half, 500, "an error", kDownloadFailed, half},
        {half, 416, "past the end", kBadSignature, ""},
    };
    for (const auto& [before, answer, body, expected, after, requests] : cases) {
        SCOPED_TRACE(answer);
        machine.files().Write(kProgram, before);
        web->requests = 0;
        web->response.status = answer;
        web->body = body;
        EXPECT_EQ(Download(), std::pair(expected, after));
        EXPECT_EQ(web->requests, requests);
    }
    EXPECT_EQ(web->headers, u"Range: bytes=9-\nCache-Control: no-cache\n");
}

TEST_F(DownloaderTest, ResumesDownloadsBeyondTwoGigabytes) {
    machine.files().Write(kProgram, "");
    std::filesystem::resize_file(machine.files().NativePath(kProgram), 3ull << 30);
    web->response.status = 404;
    FileDownloader(*locator, tracer).Download(u"https://a.example/b", kProgram, status);
    EXPECT_EQ(web->headers, u"Range: bytes=3221225472-\nCache-Control: no-cache\n");
    EXPECT_EQ(std::filesystem::file_size(machine.files().NativePath(kProgram)), 3ull << 30);
}

TEST_F(DownloaderTest, IgnoresTheCaseOfHeaderNames) {
    web->response.headers = {
        {"content-LENGTH", "123 bytes"}, {"etag", "\"7\""}, {"Content-type", "text/html"}};
    DownloadInfo info;
    EXPECT_EQ(FileDownloader(*locator, tracer).DownloadHeadersOnly(u"https://a.example/b", status, info),
              sOk);
    EXPECT_EQ(status, kDownloaded);
    EXPECT_EQ(info.contentLength, 123u);
    EXPECT_EQ(info.etag, "\"7\"");
    EXPECT_EQ(info.contentType, "text/html");
}

TEST_F(DownloaderTest, ReplacesLinksInsteadOfFollowingThem) {
    machine.files().Write(u"C:\\Victim\\file", "precious");
    const std::filesystem::path victim = machine.files().NativePath(u"C:\\Victim"),
                                folder = machine.files().NativePath(kFolder);
    std::filesystem::remove_all(folder);
    machine.files().MakeFolder(kFolder);
    std::filesystem::create_symlink(victim / "file", machine.files().NativePath(kProgram));
    EXPECT_EQ(Download(), std::pair(std::uint32_t{kDownloaded}, kSetup));
    EXPECT_EQ(machine.files().Read(u"C:\\Victim\\file"), "precious");

    std::filesystem::remove_all(folder);
    std::filesystem::create_directory_symlink(victim, folder);
    EXPECT_EQ(Download(), std::pair(std::uint32_t{kDownloaded}, kSetup));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(victim), {}), 1);
}

TEST_F(DownloaderTest, EndsPromptlyWhenStoppedOrCanceled) {
    web->hold = true;
    for (const bool forGood : {false, true}) {
        web->requests = 0;
        FileDownloader downloader(*locator, tracer);
        std::thread other([&] {
            web->AwaitRequest();
            forGood ? downloader.Stop() : downloader.CancelDownloading();
        });
        downloader.Download(u"https://a.example/b", kProgram, status);
        other.join();
        EXPECT_EQ(status, forGood ? kNoDownloadStatus : kDownloadFailed);
    }
}

}  // namespace
}  // namespace bl::product_update
