#include "guess_brake.h"

#include <future>

#include "testing/logic_test.h"
#include "winapi/machine/clock.h"

namespace bl::security {

extern const product_platform::LogicRegistryRecord kGuessBrake;

namespace {

using namespace std::chrono_literals;

struct GuessBrakeTest : vesp::LogicTest {
    GuessBrakeTest() { Register(kGuessBrake); }
};

TEST_F(GuessBrakeTest, EveryWrongPasswordCostsFiveSecondsUntilTheProductStops) {
    std::vector<std::future<void>> guesses;
    for (int i = 0; i < 3; ++i)
        guesses.push_back(std::async(std::launch::async, [locator = locator] { HoldGuess(*locator); }));
    const auto answered = [&] {
        return std::ranges::count_if(
            guesses, [](auto& guess) { return guess.wait_for(0s) == std::future_status::ready; });
    };
    for (int guess = 0; guess < 2; ++guess) {
        machine.clock().AwaitSleepers(1);
        machine.clock().Advance(4s);
        machine.clock().AwaitSleepers(1);
        EXPECT_EQ(answered(), guess);
        machine.clock().Advance(1s);
        while (answered() == guess) std::this_thread::yield();
    }
    machine.clock().AwaitSleepers(1);
    EXPECT_EQ(answered(), 2);
    Restart();
    for (const auto& guess : guesses) guess.wait();

    Stop();
    HoldGuess(*locator);
}

}  // namespace
}  // namespace bl::security
