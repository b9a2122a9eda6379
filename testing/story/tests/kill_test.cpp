// Runs the story in its own process, which is paused before some of its writes. What is then on disk is what
// a kill would leave.
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>

#include "story.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

namespace fs = std::filesystem;

// Lies in memory that both processes share, so the parent can read it while the child is paused.
struct Progress {
    std::size_t linesDone = 0;
    std::uint64_t time = 0;
};

struct Life final : StoryTest {
    explicit Life(const fs::path& root) : StoryTest({.root = root}) {}
    // The test runner doesn't run this object, so nothing calls TearDown, and the destructor has
    // to stop the product.
    ~Life() override { Stop(); }
    void TestBody() override {}

    void LiveStandingStillBeforeEach(int nthWrite, Progress& progress) {
        for (const char* function :
             {"WriteFile", "SetEndOfFile", "CopyFileW", "MoveFileW", "MoveFileExW", "ReplaceFileW",
              "DeleteFileW", "CreateDirectoryW", "NtSetInformationFile", "RegSetValueExW", "RegCreateKeyExW",
              "RegDeleteKeyW"})
            StandStillBefore(function, nthWrite, progress);
        // The hooks are set before this, so the writes of the first start count too.
        SetUp();
        Start();
        for (const Line& line : kStory) {
            EXPECT_THAT(Live(line.command), testing::ContainsRegex(line.answer)) << line.command;
            // Counts a line only once its answer is there. A line that is interrupted halfway
            // promises nothing.
            ++progress.linesDone;
        }
    }
    void StandStillBefore(const char* function, int nthWrite, Progress& progress) {
        machine.Before(function, [this, function, nthWrite, &progress] {
            // Sets the hook again for the next call before this one pauses the process.
            StandStillBefore(function, nthWrite, progress);
            // All the functions share one count: with 60, the process pauses before the 60th,
            // 120th and 180th call, whichever functions these are.
            if (++writes_ % nthWrite != 0) return;
            progress.time = machine.clock().Now();
            // Stops all threads before the function has done its work, so the disk doesn't change
            // until SIGCONT.
            kill(getpid(), SIGSTOP);
        });
    }

    void StartAfterKill(const Progress& progress) {
        // The story's clock commands have moved the time, so the new machine must go on from the
        // moment of the pause.
        machine.clock().SetTime(progress.time);
        EXPECT_THAT(Start(), testing::Not(testing::ContainsRegex("damaged|can't|didn't start|failed")));
        ExpectAllKept(progress.linesDone);
    }

private:
    std::atomic<int> writes_ = 0;
};

struct KillTest : testing::Test {
    ~KillTest() override { fs::remove_all(folder); }
    // Gets its name before the fork, so both processes use the same folder. The child leaves
    // through _exit, so only the parent deletes it.
    const fs::path folder = testing::TempDir() + "vesp-story-" + std::to_string(getpid());
};

// Testing every moment takes minutes, so it needs VESP_THOROUGH=1.
TEST_F(KillTest, KeepsAcknowledgedChangesAfterAKillAtAnyMoment) {
    const int nthWrite = std::getenv("VESP_THOROUGH") ? 1 : 60;
    // Must be mapped before the fork, or the child's progress wouldn't reach the parent.
    void* const shared =
        mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Progress& progress = *new (shared) Progress();
    const pid_t story = fork();
    if (story == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // don't leave it paused if the test is killed
        Life(folder / "alive").LiveStandingStillBeforeEach(nthWrite, progress);
        _exit(HasFailure());
    }

    std::vector<Progress> moments;
    int status;
    // WUNTRACED reports pauses as well as the end. The loop ends when the child exits, and
    // `status` then holds its result.
    while (waitpid(story, &status, WUNTRACED) == story && WIFSTOPPED(status)) {
        // Copies the disk and the progress before SIGCONT, so that they belong to the same moment.
        fs::copy(folder / "alive", folder / std::to_string(moments.size()), fs::copy_options::recursive);
        moments.push_back(progress);
        kill(story, SIGCONT);
    }
    munmap(shared, sizeof(Progress));
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << "the story went wrong";
    EXPECT_GT(moments.size(), 5);
    for (std::size_t moment = 0; moment < moments.size(); ++moment) {
        SCOPED_TRACE("killed at moment " + std::to_string(moment) + ", after " +
                     std::to_string(moments[moment].linesDone) + " lines");
        Life(folder / std::to_string(moment)).StartAfterKill(moments[moment]);
        std::cout << '.' << std::flush;  // shows progress
    }
}

}  // namespace
}  // namespace host
