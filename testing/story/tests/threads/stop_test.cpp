#include "story.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace std::chrono_literals;

struct StopTest : StoryTest {
    // Lets the last command continue for about this number of traces, or until it has finished.
    void GoOn(int traces) {
        const auto reached = std::make_shared<std::atomic<bool>>(false);
        machine.Before("GetSystemTimeAsFileTime", [reached] { *reached = true; }, traces);
        while (!*reached && !host().Settle(1ms)) std::this_thread::yield();
    }

    // Measures the machine's time, because this computer may be busy.
    std::chrono::milliseconds MeasureStop() {
        auto stopped = std::async(std::launch::async, [this] { Stop(); });
        auto taken = 0ms;
        for (; stopped.wait_for(10s) != std::future_status::ready; taken += 100ms)
            machine.clock().Advance(100ms);
        return taken;
    }
};

// Testing after every line takes minutes, so it needs VESP_THOROUGH=1.
TEST_F(StopTest, StopsWithinTwoSecondsAtAnyMoment) {
    const int nthLine = std::getenv("VESP_THOROUGH") ? 1 : 5;
    Start();
    Stop();
    const auto threads = CountThreads();  // of the vendor's servers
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
