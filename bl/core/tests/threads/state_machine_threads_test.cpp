#include <gtest/gtest.h>

#include <thread>

#include "bl/core/state_machine.h"

namespace product_platform {
namespace {

enum class Side : std::uint32_t { Left, Right };
struct Push {
    int left;  // including this one
};

// Two threads in the machine at once would cause a data race on the counters.
TEST(StateMachineThreadsTest, ProcessesEventsFromManyThreadsOneByOne) {
    constexpr int kThreads = 4, kPushes = 200, kEach = 3;
    int pushes = 0, moves = 0;
    bool due = false;
    StateMachine<Side> machine(Side::Left, {Side::Left, Side::Right}, nullptr);
    machine.On<Push>(kAnyState, kSameState, kAlways, [&](const Push& push) {
        ++pushes;
        due = true;
        if (push.left > 1) machine.Post(Push{push.left - 1});
    });
    machine.Then(Side::Left, Side::Right, [&] { return std::exchange(due, false); }, [&] { ++moves; });
    machine.Then(Side::Right, Side::Left, kAlways, [&] { ++moves; });

    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < kThreads; ++i)
            threads.emplace_back([&] {
                for (int j = 0; j < kPushes; ++j) machine.Post(Push{kEach});
            });
    }
    // All events are processed when the last Post returns.
    EXPECT_EQ(pushes, kThreads * kPushes * kEach);
    EXPECT_EQ(moves, 2 * pushes);
}

}  // namespace
}  // namespace product_platform
