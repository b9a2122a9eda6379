/*
 * Lets two clients connect, pop and disconnect over and over while the test pushes balloons, and
 * checks that each balloon is shown exactly once and its owner released.
 */
#include <thread>

#include "balloons_fixture.h"

namespace bl::notifications::balloon_tests {
namespace {

using BalloonThreadsTest = BalloonsFixture;

TEST_F(BalloonThreadsTest, ReturnsEachBalloonOnceToConcurrentClients) {
    constexpr std::uint32_t kBalloons = 90;
    std::atomic<int> released = 0;
    std::array<std::atomic<int>, kBalloons> shown{};
    std::atomic<std::uint32_t> total = 0;
    const auto client = [&](UiSessionId ui) {
        while (total < kBalloons) {
            Connect(ui);
            // The ID is the index into shown, so IDs must stay below kBalloons.
            for (const Balloon& balloon : PopNow(ui)) ++shown[balloon.notificationId], ++total;
            Disconnect(ui);
            std::this_thread::yield();
        }
    };
    {
        // Both threads are joined at the end of this scope, before the counts are checked.
        const std::jthread first(client, kFirst), second(client, kSecond);
        for (std::uint32_t id = 0; id < kBalloons; ++id)
            Push(id, kAnyOne, {}, tuva::Make<Owner>(released).get());
    }
    Settle();
    for (const auto& times : shown) EXPECT_EQ(times, 1);
    EXPECT_EQ(released, kBalloons);
}

}  // namespace
}  // namespace bl::notifications::balloon_tests
