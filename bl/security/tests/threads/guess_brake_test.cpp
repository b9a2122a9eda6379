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
    const auto guess = [this, locator = locator] {
        HoldGuess(*locator);
        return machine.clock().Uptime();
    };
    const auto begin = machine.clock().Uptime();
    std::future<winapi::Ticks100ns> guesses[] = {std::async(std::launch::async, guess),
                                                 std::async(std::launch::async, guess),
                                                 std::async(std::launch::async, guess)};
    for (int answered = 1; answered <= 2; ++answered) {
        machine.clock().AwaitSleepers(1);
        machine.clock().Advance(4s);
        machine.clock().AwaitSleepers(1);
        machine.clock().Advance(1s);
    }
    machine.clock().AwaitSleepers(1);
    Restart();
    std::vector<winapi::Ticks100ns> times;
    for (auto& answer : guesses) times.push_back(answer.get() - begin);
    std::ranges::sort(times);
    EXPECT_THAT(times, testing::ElementsAre(5s, 10s, 10s));

    Stop();
    HoldGuess(*locator);
}

}  // namespace
}  // namespace bl::security
