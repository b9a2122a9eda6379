/*
 * Checks the saving of system information with a simulated tool in place of the real program. Save
 * runs the request while the simulated clock moves, so waits of up to half an hour pass quickly.
 * The first test looks at the finished file and the command line. The second replaces the tool
 * with ones that fail or hang, and checks that nothing is left behind.
 */
#include "bl/error_reports/system_info.h"

#include "threads/sending_fixture.h"

namespace bl::error_reports {
namespace {

using testing::IsEmpty;

constexpr char16_t kResult[] = u"C:\\result.txt";

struct SystemInfoTest : SendingTest {
    result_t Save(const std::function<bool()>& needToStop = {}) {
        const auto saver = Get<ISystemInfoSaver>();
        // The initial failure shows if the call below never assigns a result.
        result_t result = tuva::eUnexpected;
        machine.clock().RunThrough([&] { result = saver->SaveSystemInfo(kResult, 2, needToStop); });
        return result;
    }
};

TEST_F(SystemInfoTest, AddsTheVersionsOfTheProductsFiles) {
    Set(u"Data", u"C:\\Data");
    // Of these three files one is listed: the second has no version, and the extension of the
    // third isn't among the masks.
    Disk().Write(u"C:\\Data\\sub\\b.mbx", winapi::MakeImageFile({.version = "1.2.3.4"}));
    Disk().Write(u"C:\\Data\\plain.dll", winapi::MakeImageFile({}));
    Disk().Write(u"C:\\Data\\other.txt", winapi::MakeImageFile({.version = "1.2.3.4"}));
    EXPECT_EQ(Save(), tuva::sOk);
    EXPECT_EQ(
        Disk().Read(kResult),
        "A machine.\r\n<ProductFilesInfo>\r\n"
        "C:\\Data\\sub\\b.mbx\tFile Version: 1.2.3.4 Product Version: 1.2.3.4\r\n</ProductFilesInfo>\r\n");
    const winapi::Program tool = machine.processes().Launches().back();
    const std::string line(tuva::text::Utf16ToUtf8(tool.commandLine));
    // The dots in the pattern stand for the backslashes of the paths.
    EXPECT_THAT(line, testing::MatchesRegex("\"C:.Product.syx.exe\" SYXLAUNCH /filename=\"C:.*."
                                            "[{][0-9A-F-]+[}]_~sysinfo\" /eula=1 /l=2"));
    // The finished file isn't moved over an existing one.
    EXPECT_TRUE(Failed(Save())) << "the file is there already";
}

TEST_F(SystemInfoTest, LeavesNoFilesIfTheToolFails) {
    tool = [](const winapi::Program& program) {
        // "/filename=" has 10 characters, and the rest is the path without its extension.
        Disk().Write(program.arguments.at(1).substr(10) + u".txt", "x");
        return 1;
    };
    EXPECT_EQ(Save(), tuva::eUnspecifiedError);
    // This tool writes a part of its file, and then runs until it is terminated.
    std::atomic<int> started = 0;
    tool = [&](const winapi::Program& program) {
        Disk().Write(program.arguments.at(1).substr(10) + u".txt", "A part.");
        ++started;
        // A process that waits for its own end can't finish by itself, so it has to be terminated.
        winapi::WaitForSingleObject(winapi::GetCurrentProcess(), winapi::INFINITE);
        return 0;
    };
    const auto start = machine.clock().Uptime();
    const auto stopAfter = [&](int tools, winapi::Ticks100ns time) {
        // Waits until the given number of tools have written their files, so that there is a
        // partial file to clean up. The time counts from the common start, not from the start of
        // each tool.
        return [=, this, &started] {
            while (started < tools) std::this_thread::yield();
            return machine.clock().Uptime() - start >= time;
        };
    };
    // The request is polled after 1, 2 and 3 seconds, and the third poll stops the tool.
    EXPECT_EQ(Save(stopAfter(1, 3s)), tuva::eOperationCancelled);
    EXPECT_EQ(machine.clock().Uptime() - start, 3s);
    // One hour is beyond the limit of 30 minutes, so the timeout comes first. Together with the 3
    // seconds before, 30 minutes and 3 seconds have passed.
    EXPECT_EQ(Save(stopAfter(2, 1h)), tuva::eOperationTimeout);
    EXPECT_EQ(machine.clock().Uptime() - start, 30min + 3s);
    machine.Fail("CreateProcessW", {.error = 5});
    EXPECT_EQ(Save(), tuva::eAccessDenied);
    EXPECT_FALSE(Disk().Exists(kResult));
    EXPECT_THAT(TemporaryFiles(), IsEmpty());
}

}  // namespace
}  // namespace bl::error_reports
