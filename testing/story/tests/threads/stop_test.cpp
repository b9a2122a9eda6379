#include "story.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace std::chrono_literals;

struct StopTest : StoryTest {
    // Lets the work of the last command go on for so many traces, or to its end.
    void GoOn(int traces) {
        const auto reached = std::make_shared<std::atomic<bool>>(false);
        machine.Before("GetSystemTimeAsFileTime", [reached] { *reached = true; }, traces);
        while (!*reached && !host().Settle(1ms)) std::this_thread::yield();
    }

    // Machine's time: this computer may be short of processors.
    std::chrono::milliseconds MeasureStop() {
        auto stopped = std::async(std::launch::async, [this] { Stop(); });
        auto taken = 0ms;
        for (; stopped.wait_for(10s) != std::future_status::ready; taken += 100ms)
            machine.clock().Advance(100ms);
        return taken;
    }
};

// After each line takes minutes: VESP_THOROUGH=1 asks for that.
TEST_F(StopTest, AtAnyMomentItEndsInTwoSecondsAndLeavesNothing) {
    const int nthLine = std::getenv("VESP_THOROUGH") ? 1 : 5;
    Start();
    Stop();
    const auto threads = CountThreads();  // of the maker's servers
    Start();
    for (int number = 0; const Line& line : kStory) {
        if (++number % nthLine == 0) {
            SCOPED_TRACE("during " + line.command);
            console().Run(line.command);
            GoOn(1 << number % 11);
            EXPECT_LE(MeasureStop(), 2s);
            EXPECT_THAT(machine.OpenHandles(), testing::IsEmpty());
            EXPECT_EQ(CountThreads(), threads);
            Start();
        }
        Live(line.command);
    }
}

}  // namespace
}  // namespace host
